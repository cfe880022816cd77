/* The first call of a delayed function, which comes here with its record in r11: finds the function, then goes on in
 * it with the caller's arguments. Kept are all registers that can carry arguments: six integers, eight full vectors,
 * the number of vectors in al for variadic functions, and r10. */
	.text
	.globl zelk_first_delayed_call
	.hidden zelk_first_delayed_call
	.hidden zelk_find_delayed_function
	.type zelk_first_delayed_call, @function
zelk_first_delayed_call:
	.cfi_startproc
	pushq %rbp
	.cfi_def_cfa_offset 16
	.cfi_offset %rbp, -16
	movq %rsp, %rbp
	.cfi_def_cfa_register %rbp
	subq $320, %rsp
	movq %rdi, (%rsp)
	movq %rsi, 8(%rsp)
	movq %rdx, 16(%rsp)
	movq %rcx, 24(%rsp)
	movq %r8, 32(%rsp)
	movq %r9, 40(%rsp)
	movq %rax, 48(%rsp)
	movq %r10, 56(%rsp)
	.irp n, 0, 1, 2, 3, 4, 5, 6, 7
	vmovups %ymm\n, 64 + 32 * \n(%rsp)
	.endr
	vzeroupper

	movq %r11, %rdi
	call zelk_find_delayed_function
	movq %rax, %r11

	.irp n, 0, 1, 2, 3, 4, 5, 6, 7
	vmovups 64 + 32 * \n(%rsp), %ymm\n
	.endr
	movq (%rsp), %rdi
	movq 8(%rsp), %rsi
	movq 16(%rsp), %rdx
	movq 24(%rsp), %rcx
	movq 32(%rsp), %r8
	movq 40(%rsp), %r9
	movq 48(%rsp), %rax
	movq 56(%rsp), %r10
	leave
	.cfi_def_cfa %rsp, 8
	jmp *%r11
	.cfi_endproc
	.size zelk_first_delayed_call, . - zelk_first_delayed_call
	.section .note.GNU-stack, "", @progbits
