#include "platform/delay_stubs.inc"

	delayed_function target_weigh, target_weigh, zelk_test_target, hidden
	delayed_function target_format, target_format, zelk_test_target, hidden
	delayed_function target_lacks, target_lacks, zelk_test_target, hidden
	delayed_function target_borrows, vsnprintf, zelk_test_target, hidden
	delayed_function target_nowhere, target_nowhere, zelk_test_absent, hidden
