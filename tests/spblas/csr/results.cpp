// What every kernel makes of one long row, as bits that a plain loop gave once. The other tests of bits read the orders
// of sums from the tables that the kernels read, and a wrong line there would pass them all.
#include <gtest/gtest.h>

#include <cstring>

#include "core/zelk_core_settings.h"
#include "tests/spblas/csr/rough.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH::test {

// ---- the row ----

// 127 entries: some for every stage of a sum, and some behind the last whole step. The other rows have their diagonal
// alone. Lower triangles want the last row full, upper ones the first, and diagonal matrices the diagonal many times.
template <class T> static rough_matrix<T> with_long_row(member me, uint64_t seed) {
  // A lower triangle has room for 127 entries only in its last rows and an upper one only in its
  // first, so the triangle decides which row is long. Everything that is not upper gets row 130.
  // products_with_longer_rows relies on this: it runs row 0 alone and therefore asks for an upper
  // member.
  const bool is_first = me.triangle == triangle::upper;
  // The pointers start out with the base, so the loop has only to append the end of each row. It
  // leaves 132 of them for 131 rows, as the start of a row is the end of the one before.
  sparse_matrix<T> a{order, order, me.base, {}, {}, {index_t(me.base)}};
  for (int64_t i = 0; i < order; ++i) {
    // Only one row is long, so a changed bit in a product or a solution comes from a single long
    // sum and not from a mixture of many.
    const bool is_long = i == (is_first ? 0 : order - 1);
    // In the last row begin is 131 - 127 = 4, which gives the columns 4 to 130; the first row
    // takes 0 to 126. So the long row keeps its diagonal, as its last or its first entry, and a
    // solve finds one in every row. And 127 is 64 + 32 + 16 + 8 + 4 + 2 + 1, with a part for each
    // power of two below 128.
    const int64_t begin = is_long && !is_first ? order - 127 : i;
    // Columns ascend within a row, and a short row makes one pass, for j = i. For diagonal
    // matrices j only counts: all 127 entries of the long row get the column of its diagonal, so
    // the same place is stored 127 times.
    for (int64_t j = begin; j < (is_long ? begin + 127 : i + 1); ++j)
      a.indices.push_back((me.kind == matrix_kind::diagonal ? i : j) + me.base);
    // The size is taken after the row is in, so this is its end, counted from the base. With base
    // 1 and an upper triangle the pointers are 1, 128, 129 and so on up to 258, for 127 + 130 =
    // 257 entries.
    a.pointers.push_back(a.indices.size() + me.base);
  }
  // The seed changes nothing but the values: all matrices of one member have their entries in the
  // same places. So the 64 rounds of a check repeat one order of sums with other numbers.
  a.values = rough_numbers<T>(a.indices.size(), seed);
  // rough_matrix divides them, but here sums are to outweigh the rest.
  for (T &x : a.values) x = product_of(x, number<T>(32));
  // The constructor multiplies what is off the diagonal by 1/32 and adds 2 to what is on it. With
  // the factor from above, 1.5 off the diagonal becomes 48 and then 1.5 again, exactly, since 32
  // is a power of two. On the diagonal it becomes 48 + 2 = 50. The constructor walks exactly order
  // rows, so the matrix must have that many.
  return rough_matrix<T>(std::move(a));
}

// Folds the bits of a vector into a word.
template <class T> static void fold(uint32_t &all, const std::vector<T> &numbers) {
  // The word is carried on from call to call, so one word can stand for many vectors, and their
  // order counts.
  for (const T &x : numbers) {
    // One word for a float, two for a double or a complex float, four for a complex double.
    uint32_t words[sizeof(T) / 4];
    // Copying the bytes is the allowed way to look at a number as integers; a cast of the pointer
    // would break the aliasing rules. It also tells 0 from -0, which compare equal as numbers.
    std::memcpy(words, &x, sizeof x);
    // Both steps can be undone modulo 2^32, as the factor is odd. So two runs that differ in a
    // single word never end alike, however many equal words follow. With several different words a
    // clash is possible but rare.
    for (uint32_t word : words) all = (all ^ word) * 0x01000193;
  }
}

// Neither factor is 0, 1 or -1, so a kernel that treats those apart still has to take its general
// way, with the roundings of both scalings in the result. They are objects and not literals
// because the kernels take their addresses.
template <class T> static const T alpha = number<T>(0.7, -0.4);
template <class T> static const T beta = number<T>(-0.3, 0.6);
// Ranges given to the kernels count from 1 and include both ends, whatever the base of the matrix:
// first to n is everything, first to first a single row.
static const index_t first = 1, n = order;
// This count is part of the bits in the table. Another number of seeds, or other seeds for the
// vectors below, changes the words of all members, even if no kernel has changed.
static constexpr uint64_t seeds = 64; // a sum's last bits seldom reach a solution

// ---- what comes out ----

struct result {
  // The key of the line, compared as a whole. It is the name that the macros below make from the
  // kernel's, or one with /11 behind it for products_with_longer_rows.
  const char *member;
  // A line with one word belongs to a member that is only multiplied here. Its other three words
  // are zero, and expect_result would compare them like real ones, so a new solve needs all four
  // filled in.
  uint32_t narrow[4], wide[4]; // a product; a solve for one vector, for seven, and for seven without memory
};
// The order of the lines doesn't matter, since they are found by name. Narrow and wide words are
// kept apart because the width of the indices can change how a row is added up: scsr0nal_c has
// 0x50ae93c8 and 0x5521d366. Where both ways agree, as for scsr0ng__c, the word stands twice. A
// word tells that some bit has changed, but not which one or for which seed.
static const result results[] = {
    {"scsr0nal_c", {0x50ae93c8}, {0x5521d366}},
    {"scsr0nau_c", {0x231a75fc}, {0x84ebc776}},
    {"scsr0nd_nc", {0x9fdf29ae, 0xd1b602e3, 0xba95c3a1, 0xba95c3a1}, {0xd31fc388, 0xd1b602e3, 0xba95c3a1, 0xba95c3a1}},
    {"scsr0ng__c", {0xb1cfc75f}, {0xb1cfc75f}},
    {"scsr0nslnc", {0x5d61d824}, {0x5d61d824}},
    {"scsr0nsluc", {0x5520a8a1}, {0x6e645d4f}},
    {"scsr0nsunc", {0xf99d6028}, {0xf99d6028}},
    {"scsr0nsuuc", {0x4b7fcd15}, {0xbc3ee4e8}},
    {"scsr0ntlnc", {0xbea314b3, 0x75fde1a5, 0xba6a3d0e, 0x5efcbc2a}, {0xbea314b3, 0x75fde1a5, 0xba6a3d0e, 0x5efcbc2a}},
    {"scsr0ntluc", {0x23a93f71, 0xe0d1922f, 0xa7516763, 0x2094cf43}, {0x23a93f71, 0xe0d1922f, 0xa7516763, 0x2094cf43}},
    {"scsr0ntunc", {0x6468b888, 0x5b9be5a5, 0xa4b42f2b, 0xa4b42f2b}, {0x6468b888, 0x5b9be5a5, 0x3af58d6d, 0x3af58d6d}},
    {"scsr0ntuuc", {0x047458d7, 0x9d1d940f, 0xffb10956, 0xffb10956}, {0x047458d7, 0x9d1d940f, 0xc240618d, 0xc240618d}},
    {"scsr0tg__c", {0x42b267a4}, {0x42b267a4}},
    {"scsr0ttlnc", {0x9406abda, 0x63ab1a24, 0x70f583bf, 0x70f583bf}, {0xd46f932d, 0x63ab1a24, 0x70f583bf, 0x70f583bf}},
    {"scsr0ttluc", {0xb7253d30, 0xf699958e, 0xaba998cf, 0xaba998cf}, {0x2fc159ca, 0xf699958e, 0xaba998cf, 0xaba998cf}},
    {"scsr0ttunc", {0x49923826, 0x621e5bfb, 0x5fd8e97b, 0x5fd8e97b}, {0x49923826, 0x621e5bfb, 0x5fd8e97b, 0x5fd8e97b}},
    {"scsr0ttuuc", {0x81012307, 0xabc67c7f, 0xf8e9f330, 0xf8e9f330}, {0x81012307, 0xabc67c7f, 0xf8e9f330, 0xf8e9f330}},
    {"scsr1nal_f", {0x50ae93c8}, {0x93cb161a}},
    {"scsr1nau_f", {0x231a75fc}, {0x8d0a718c}},
    {"scsr1nd_nf", {0x9fdf29ae, 0xd1b602e3, 0x27c4e620, 0x27c4e620}, {0xd31fc388, 0xd1b602e3, 0x27c4e620, 0x27c4e620}},
    {"scsr1ng__f", {0xb1cfc75f}, {0x0ea5a230}},
    {"scsr1nslnf", {0x5d61d824}, {0x5d61d824}},
    {"scsr1nsluf", {0x8e522814}, {0xc35cdc34}},
    {"scsr1nsunf", {0xf99d6028}, {0xf99d6028}},
    {"scsr1nsuuf", {0x04cd1fd8}, {0xf94ac3f7}},
    {"scsr1ntlnf", {0xbea314b3, 0x75fde1a5, 0xdce30d00, 0x5e2ec3cb}, {0xbea314b3, 0x75fde1a5, 0xdce30d00, 0x5e2ec3cb}},
    {"scsr1ntluf", {0x23a93f71, 0xe0d1922f, 0x19953520, 0x02bde3f4}, {0x23a93f71, 0xe0d1922f, 0x19953520, 0x02bde3f4}},
    {"scsr1ntunf", {0x6468b888, 0x0451a050, 0x6c912761, 0x6c912761}, {0x6468b888, 0x0451a050, 0xf5fa5463, 0xf5fa5463}},
    {"scsr1ntuuf", {0x047458d7, 0x2aa784a2, 0x368110bb, 0x368110bb}, {0x047458d7, 0x2aa784a2, 0x0daf9564, 0x0daf9564}},
    {"scsr1tg__f", {0x42b267a4}, {0x42b267a4}},
    {"scsr1ttlnf", {0x9406abda, 0x63ab1a24, 0xc08015ac, 0xc08015ac}, {0x9406abda, 0x63ab1a24, 0xc08015ac, 0xc08015ac}},
    {"scsr1ttluf", {0x2fc159ca, 0xf699958e, 0x605f6b8e, 0x605f6b8e}, {0x2fc159ca, 0xf699958e, 0x605f6b8e, 0x605f6b8e}},
    {"scsr1ttunf", {0x49923826, 0x621e5bfb, 0x46c14474, 0x46c14474}, {0x49923826, 0x621e5bfb, 0x46c14474, 0x46c14474}},
    {"scsr1ttuuf", {0x81012307, 0xabc67c7f, 0x2598c99f, 0x2598c99f}, {0x81012307, 0xabc67c7f, 0x2598c99f, 0x2598c99f}},
    {"dcsr0nal_c", {0xacb72a2e}, {0xbae58c52}},
    {"dcsr0nau_c", {0x3f003402}, {0x7089f5a5}},
    {"dcsr0nd_nc", {0x7e3f262d, 0xee0af235, 0xe14b386d, 0xe14b386d}, {0xf3fad36d, 0xee0af235, 0xe14b386d, 0xe14b386d}},
    {"dcsr0ng__c", {0x50c2ccd7}, {0x00949694}},
    {"dcsr0ng__c/11", {0xd3de7a08}, {0x62e50867}},
    {"dcsr0nslnc", {0xfb2e8725}, {0xfb2e8725}},
    {"dcsr0nsluc", {0x706c80a4}, {0x8c10ca4f}},
    {"dcsr0nsunc", {0xb97653de}, {0xb97653de}},
    {"dcsr0nsuuc", {0xc8fef94e}, {0x36f284d6}},
    {"dcsr0ntlnc", {0x949a76dc, 0xdd239b12, 0x4ff37c41, 0x8155da6d}, {0xdd1d6f85, 0xf4874e4e, 0x4ff37c41, 0x07882c25}},
    {"dcsr0ntluc", {0xb8228f22, 0x7dfce4a1, 0x0f44a0cc, 0xa4be644c}, {0x5479b717, 0xd5f82c81, 0x0f44a0cc, 0x41469be7}},
    {"dcsr0ntunc", {0x3a9f81ea, 0x5f4f4079, 0xc99df1d8, 0xc99df1d8}, {0x4b9c1ddd, 0x5f4f4079, 0xc99df1d8, 0xc99df1d8}},
    {"dcsr0ntuuc", {0x6c2267dd, 0x23f4d59a, 0x50ed3b98, 0x50ed3b98}, {0xfcb7e1b3, 0x4ed04673, 0x50ed3b98, 0x50ed3b98}},
    {"dcsr0tg__c", {0xf2760c2d}, {0xf2760c2d}},
    {"dcsr0ttlnc", {0x0bee62f0, 0xd307aff7, 0x1f4de516, 0x1f4de516}, {0xa8dfdb8c, 0x03f81299, 0x1f4de516, 0x1f4de516}},
    {"dcsr0ttluc", {0x496bc0b6, 0xddc455bc, 0xcc248a09, 0xcc248a09}, {0x9b3ff98d, 0x67782338, 0xcc248a09, 0xcc248a09}},
    {"dcsr0ttunc", {0x025ae65d, 0xd783bc47, 0x182287f6, 0x182287f6}, {0x025ae65d, 0xd783bc47, 0x182287f6, 0x182287f6}},
    {"dcsr0ttuuc", {0xa54f62a9, 0x9028643b, 0x754afea9, 0x754afea9}, {0xa54f62a9, 0x9028643b, 0x754afea9, 0x754afea9}},
    {"dcsr1nal_f", {0xacb72a2e}, {0xfc5f4ef7}},
    {"dcsr1nau_f", {0x3f003402}, {0xfe8f8f08}},
    {"dcsr1nd_nf", {0x7e3f262d, 0xee0af235, 0x8cba114a, 0x8cba114a}, {0xf3fad36d, 0xee0af235, 0x8cba114a, 0x8cba114a}},
    {"dcsr1ng__f", {0x50c2ccd7}, {0x88d1c6fe}},
    {"dcsr1ng__f/11", {0x8abaa517}, {0x1de0da8c}},
    {"dcsr1nslnf", {0xfb2e8725}, {0xfb2e8725}},
    {"dcsr1nsluf", {0x897b715a}, {0x0be7c4f8}},
    {"dcsr1nsunf", {0xb97653de}, {0xb97653de}},
    {"dcsr1nsuuf", {0xf9de07fa}, {0xea2205e1}},
    {"dcsr1ntlnf", {0x949a76dc, 0xdd239b12, 0x4548cf67, 0x8f783122}, {0xdd1d6f85, 0xf4874e4e, 0x4548cf67, 0x8f783122}},
    {"dcsr1ntluf", {0xb8228f22, 0x7dfce4a1, 0x9b30ce8e, 0x6baa1afd}, {0x5479b717, 0xd5f82c81, 0x9b30ce8e, 0x842be88a}},
    {"dcsr1ntunf", {0x3a9f81ea, 0xd01437bc, 0x41c03482, 0x41c03482}, {0x4b9c1ddd, 0xb86799e6, 0x3ff83c52, 0x3ff83c52}},
    {"dcsr1ntuuf", {0x6c2267dd, 0x73e5f7f3, 0xc2bdefd4, 0xc2bdefd4}, {0xfcb7e1b3, 0x8aafe6c1, 0x457c6cbc, 0x457c6cbc}},
    {"dcsr1tg__f", {0xf2760c2d}, {0xf2760c2d}},
    {"dcsr1ttlnf", {0x0bee62f0, 0x03f81299, 0x87b17102, 0x87b17102}, {0x18bcdbbb, 0x03f81299, 0x87b17102, 0x87b17102}},
    {"dcsr1ttluf", {0x9b3ff98d, 0x67782338, 0x52a2ab41, 0x52a2ab41}, {0x9b3ff98d, 0x67782338, 0x52a2ab41, 0x52a2ab41}},
    {"dcsr1ttunf", {0x503cbc21, 0xd783bc47, 0xeec284ca, 0xeec284ca}, {0x025ae65d, 0xd783bc47, 0xeec284ca, 0xeec284ca}},
    {"dcsr1ttuuf", {0xa54f62a9, 0x9028643b, 0xc5a14898, 0xc5a14898}, {0xa54f62a9, 0x9028643b, 0xc5a14898, 0xc5a14898}},
    {"ccsr0cal_c", {0x1d7e42c1}, {0x1d7e42c1}},
    {"ccsr0cau_c", {0xe42ba5a2}, {0xe42ba5a2}},
    {"ccsr0cd_nc", {0xe4daefac, 0xbcefd294, 0x90e00c26, 0x90e00c26}, {0xe4daefac, 0xbcefd294, 0x90e00c26, 0x90e00c26}},
    {"ccsr0cg__c", {0x8db2ff41}, {0x8db2ff41}},
    {"ccsr0cslnc", {0x276d3d97}, {0x276d3d97}},
    {"ccsr0csluc", {0xc07158ef}, {0x5c273762}},
    {"ccsr0csunc", {0xb4817ea0}, {0xb4817ea0}},
    {"ccsr0csuuc", {0xa892e456}, {0x119600e1}},
    {"ccsr0ctlnc", {0x4c645394, 0xfe5ab039, 0x43ac3e73, 0x43ac3e73}, {0x4c645394, 0xfe5ab039, 0x43ac3e73, 0x43ac3e73}},
    {"ccsr0ctluc", {0x8a01516f, 0xe7792977, 0x138958ba, 0x138958ba}, {0x8a01516f, 0xe7792977, 0x138958ba, 0x138958ba}},
    {"ccsr0ctunc", {0xb500cb37, 0x99e136f2, 0x9af56bed, 0x9af56bed}, {0xb500cb37, 0x99e136f2, 0x9af56bed, 0x9af56bed}},
    {"ccsr0ctuuc", {0x3b2607d3, 0xdfe5bc33, 0x96e8a1a4, 0x96e8a1a4}, {0x3b2607d3, 0xdfe5bc33, 0x96e8a1a4, 0x96e8a1a4}},
    {"ccsr0nal_c", {0xdf034766}, {0xdf034766}},
    {"ccsr0nau_c", {0x87ede46c}, {0x87ede46c}},
    {"ccsr0nd_nc", {0x6cf7bbd9, 0xaccbc41f, 0x28b2c600, 0x28b2c600}, {0x6cf7bbd9, 0xaccbc41f, 0x28b2c600, 0x28b2c600}},
    {"ccsr0ng__c", {0x4f542966}, {0x4f542966}},
    {"ccsr0nhlnc", {0xbf1c5d28}, {0xbf1c5d28}},
    {"ccsr0nhluc", {0x768699af}, {0x768699af}},
    {"ccsr0nhunc", {0xe399b780}, {0xe399b780}},
    {"ccsr0nhuuc", {0x73a0b7f4}, {0x73a0b7f4}},
    {"ccsr0nslnc", {0xdf632745}, {0xdf632745}},
    {"ccsr0nsluc", {0x54308423}, {0xb96fa535}},
    {"ccsr0nsunc", {0xbc9408a3}, {0xbc9408a3}},
    {"ccsr0nsuuc", {0xfab3d0ce}, {0x32358423}},
    {"ccsr0ntlnc", {0xfd9b9dfd, 0x44055d37, 0xb742bc40, 0x90ffaec8}, {0x711634f6, 0x44055d37, 0xb742bc40, 0x23e74ee3}},
    {"ccsr0ntluc", {0xa0f36751, 0x89b62535, 0xbc6c47d7, 0xdc53c7f1}, {0x95668b3f, 0xf2b00968, 0xbc6c47d7, 0xdc53c7f1}},
    {"ccsr0ntunc", {0x305584a8, 0xfba189ec, 0x4d9f4d53, 0x4d9f4d53}, {0xbcca220d, 0xfba189ec, 0x4d9f4d53, 0x4d9f4d53}},
    {"ccsr0ntuuc", {0x7a9081a2, 0x810ed3fa, 0x012f1c94, 0x012f1c94}, {0x686bb483, 0xd2942498, 0x012f1c94, 0x012f1c94}},
    {"ccsr0sg__c", {0x46acb17d}, {0x46acb17d}},
    {"ccsr0stlnc", {0x502f18f6, 0x294f5069, 0xa9e165ff, 0x7c5b1a54}, {0xb49c2e61, 0x294f5069, 0xc1fcffd6, 0x5d0f596c}},
    {"ccsr0stluc", {0x8c581e9c, 0xa7b528ca, 0x0e7deae0, 0x0a25622c}, {0x124309d7, 0x24c96902, 0xf9fa5e24, 0x0a25622c}},
    {"ccsr0stunc", {0x57edcc07, 0x39430456, 0x84595e3a, 0x84595e3a}, {0x8c2926b1, 0x39430456, 0x84595e3a, 0x84595e3a}},
    {"ccsr0stuuc", {0x8f278628, 0x6fb789fe, 0xd3c091ec, 0xd3c091ec}, {0xa63b7055, 0xd4bb722d, 0xd3c091ec, 0xd3c091ec}},
    {"ccsr0tg__c", {0x29696f91}, {0x29696f91}},
    {"ccsr0thlnc", {0x6253acc9}, {0x6253acc9}},
    {"ccsr0thluc", {0x857fb6af}, {0x857fb6af}},
    {"ccsr0thunc", {0xe2944145}, {0xe2944145}},
    {"ccsr0thuuc", {0x4bf69975}, {0x4bf69975}},
    {"ccsr0ttlnc", {0x85a09e5a, 0x7a38fe9f, 0x158bbea5, 0x158bbea5}, {0x85a09e5a, 0x7a38fe9f, 0x158bbea5, 0x158bbea5}},
    {"ccsr0ttluc", {0xc6953c0f, 0x365daedb, 0x08fb7430, 0x08fb7430}, {0xc6953c0f, 0x365daedb, 0x08fb7430, 0x08fb7430}},
    {"ccsr0ttunc", {0xd22f8a19, 0x6ff36c5f, 0x87700bea, 0x87700bea}, {0xd22f8a19, 0x6ff36c5f, 0x87700bea, 0x87700bea}},
    {"ccsr0ttuuc", {0x3517fd55, 0xfbed6dfb, 0xceb34ba3, 0xceb34ba3}, {0x3517fd55, 0xfbed6dfb, 0xceb34ba3, 0xceb34ba3}},
    {"ccsr1cal_f", {0x1d7e42c1}, {0xb45187de}},
    {"ccsr1cau_f", {0xe42ba5a2}, {0xce96c3d3}},
    {"ccsr1cd_nf", {0xe4daefac, 0xbcefd294, 0x7b0849ad, 0x7b0849ad}, {0xe4daefac, 0xbcefd294, 0x7b0849ad, 0x7b0849ad}},
    {"ccsr1cg__f", {0x8db2ff41}, {0x8db2ff41}},
    {"ccsr1cslnf", {0x69c1582f}, {0x69c1582f}},
    {"ccsr1csluf", {0x075e9658}, {0x075e9658}},
    {"ccsr1csunf", {0x52ba98b5}, {0x52ba98b5}},
    {"ccsr1csuuf", {0xe97ff617}, {0xe97ff617}},
    {"ccsr1ctlnf", {0x4c645394, 0xfe5ab039, 0x94b1c7e2, 0x94b1c7e2}, {0x4c645394, 0xfe5ab039, 0x94b1c7e2, 0x94b1c7e2}},
    {"ccsr1ctluf", {0x8a01516f, 0xe7792977, 0x4a996170, 0x4a996170}, {0x8a01516f, 0xe7792977, 0x4a996170, 0x4a996170}},
    {"ccsr1ctunf", {0xb500cb37, 0x99e136f2, 0x76104dff, 0x76104dff}, {0xb500cb37, 0x99e136f2, 0x76104dff, 0x76104dff}},
    {"ccsr1ctuuf", {0x3b2607d3, 0xdfe5bc33, 0x381637d0, 0x381637d0}, {0x3b2607d3, 0xdfe5bc33, 0x381637d0, 0x381637d0}},
    {"ccsr1nal_f", {0xdf034766}, {0xedae271f}},
    {"ccsr1nau_f", {0x87ede46c}, {0xb8d1a364}},
    {"ccsr1nd_nf", {0x6cf7bbd9, 0xaccbc41f, 0x173a9c1e, 0x173a9c1e}, {0x6cf7bbd9, 0xaccbc41f, 0x173a9c1e, 0x173a9c1e}},
    {"ccsr1ng__f", {0x4f542966}, {0x178fc0a3}},
    {"ccsr1nhlnf", {0xea15afa6}, {0xea15afa6}},
    {"ccsr1nhluf", {0xf492f691}, {0xf492f691}},
    {"ccsr1nhunf", {0x0d0ad3ba}, {0x0d0ad3ba}},
    {"ccsr1nhuuf", {0x6670fb37}, {0x6670fb37}},
    {"ccsr1nslnf", {0xdf632745}, {0xdf632745}},
    {"ccsr1nsluf", {0xd7ef1f76}, {0xd7ef1f76}},
    {"ccsr1nsunf", {0xbc9408a3}, {0xbc9408a3}},
    {"ccsr1nsuuf", {0xbec18449}, {0xbec18449}},
    {"ccsr1ntlnf", {0xfd9b9dfd, 0x44055d37, 0x7a83d483, 0x7a83d483}, {0xfd9b9dfd, 0x44055d37, 0x7a83d483, 0x7a83d483}},
    {"ccsr1ntluf", {0x95668b3f, 0x89b62535, 0x4f9c1fc2, 0xe176ef43}, {0x95668b3f, 0xf2b00968, 0x4f9c1fc2, 0xa922ebc6}},
    {"ccsr1ntunf", {0xbcca220d, 0xfba189ec, 0xaf174b02, 0xaf174b02}, {0xbcca220d, 0xfba189ec, 0xaf174b02, 0xaf174b02}},
    {"ccsr1ntuuf", {0x7a9081a2, 0xb989c726, 0xbe35bb45, 0xbe35bb45}, {0x7a9081a2, 0xe56473c2, 0x62f8ea4c, 0x62f8ea4c}},
    {"ccsr1sg__f", {0x46acb17d}, {0xa2aa604c}},
    {"ccsr1stlnf", {0x502f18f6, 0x294f5069, 0x40702ca3, 0x40702ca3}, {0x502f18f6, 0x294f5069, 0x40702ca3, 0x40702ca3}},
    {"ccsr1stluf", {0x124309d7, 0xa7b528ca, 0xd371fad3, 0x9b284ce3}, {0x124309d7, 0x24c96902, 0xd371fad3, 0x441d0884}},
    {"ccsr1stunf", {0x8c2926b1, 0x39430456, 0x7a1e862e, 0x7a1e862e}, {0x8c2926b1, 0x39430456, 0x7a1e862e, 0x7a1e862e}},
    {"ccsr1stuuf", {0x8f278628, 0x1b7d053f, 0x05926e58, 0x05926e58}, {0x8f278628, 0x9cbfb65c, 0x4af8800a, 0x4af8800a}},
    {"ccsr1tg__f", {0x29696f91}, {0x29696f91}},
    {"ccsr1thlnf", {0xb6aa175b}, {0xb6aa175b}},
    {"ccsr1thluf", {0x3bf58937}, {0x3bf58937}},
    {"ccsr1thunf", {0x2215f563}, {0x2215f563}},
    {"ccsr1thuuf", {0x84b16cf5}, {0x84b16cf5}},
    {"ccsr1ttlnf", {0x85a09e5a, 0x7a38fe9f, 0x5c5f9d85, 0x5c5f9d85}, {0x85a09e5a, 0x7a38fe9f, 0x5c5f9d85, 0x5c5f9d85}},
    {"ccsr1ttluf", {0xc6953c0f, 0x365daedb, 0xacc10d04, 0xacc10d04}, {0xc6953c0f, 0x365daedb, 0xacc10d04, 0xacc10d04}},
    {"ccsr1ttunf", {0xd22f8a19, 0x6ff36c5f, 0xe20572ef, 0xe20572ef}, {0xd22f8a19, 0x6ff36c5f, 0xe20572ef, 0xe20572ef}},
    {"ccsr1ttuuf", {0x3517fd55, 0xfbed6dfb, 0x26dd4917, 0x26dd4917}, {0x3517fd55, 0xfbed6dfb, 0x26dd4917, 0x26dd4917}},
    {"zcsr0cal_c", {0xe4f6d474}, {0xe4f6d474}},
    {"zcsr0cau_c", {0x064de9a7}, {0x064de9a7}},
    {"zcsr0cd_nc", {0x18e03835, 0x70304a38, 0x87d02c29, 0x87d02c29}, {0x18e03835, 0x70304a38, 0x87d02c29, 0x87d02c29}},
    {"zcsr0cg__c", {0xcbf1cf03}, {0xcbf1cf03}},
    {"zcsr0cslnc", {0x098fa40d}, {0x098fa40d}},
    {"zcsr0csluc", {0x9cb2b7c3}, {0x9d648e19}},
    {"zcsr0csunc", {0x4db840f0}, {0x4db840f0}},
    {"zcsr0csuuc", {0x84f016f2}, {0x69b42683}},
    {"zcsr0ctlnc", {0xae494b35, 0x3353a3cc, 0xfd184827, 0xfd184827}, {0xae494b35, 0x3353a3cc, 0xfd184827, 0xfd184827}},
    {"zcsr0ctluc", {0x5e78eef1, 0xaccbf1e7, 0xc6938419, 0xc6938419}, {0x5e78eef1, 0xaccbf1e7, 0xc6938419, 0xc6938419}},
    {"zcsr0ctunc", {0x5fa3e684, 0xbb1b6f79, 0x214d582d, 0x214d582d}, {0xe8756d24, 0xbb1b6f79, 0x214d582d, 0x214d582d}},
    {"zcsr0ctuuc", {0x51bbed10, 0xafd08392, 0x2a111588, 0x2a111588}, {0x51bbed10, 0xafd08392, 0x2a111588, 0x2a111588}},
    {"zcsr0nal_c", {0x5a2cd550}, {0x5a2cd550}},
    {"zcsr0nau_c", {0x1af208c2}, {0x1af208c2}},
    {"zcsr0nd_nc", {0x338a8037, 0x2b1ea33e, 0x0a55d461, 0x0a55d461}, {0x338a8037, 0x2b1ea33e, 0x0a55d461, 0x0a55d461}},
    {"zcsr0ng__c", {0x110cff2e}, {0x110cff2e}},
    {"zcsr0nhlnc", {0x4aec881b}, {0x4aec881b}},
    {"zcsr0nhluc", {0x7b2bf2a4}, {0x01a57801}},
    {"zcsr0nhunc", {0x325aeaca}, {0x325aeaca}},
    {"zcsr0nhuuc", {0x86e2eb4a}, {0x31c5dc13}},
    {"zcsr0nslnc", {0x4516d517}, {0x4516d517}},
    {"zcsr0nsluc", {0x82c4d4f6}, {0x8f64a939}},
    {"zcsr0nsunc", {0x983287c6}, {0x983287c6}},
    {"zcsr0nsuuc", {0x1c9af5d4}, {0xcf0da92b}},
    {"zcsr0ntlnc", {0xf0a84fad, 0x1d4bdba2, 0xe58408fa, 0x53d02c17}, {0xf0a84fad, 0x1d4bdba2, 0xf2571a27, 0x53d02c17}},
    {"zcsr0ntluc", {0x5e33657d, 0xc474a937, 0xbbfab01e, 0x6a00ed35}, {0x06592f01, 0xc474a937, 0xe63fc9a9, 0x6a00ed35}},
    {"zcsr0ntunc", {0x33d8ac69, 0x11343261, 0x83cf4978, 0x83cf4978}, {0x4932d46e, 0x2752700a, 0x83cf4978, 0x83cf4978}},
    {"zcsr0ntuuc", {0xe79d2da5, 0x91d49066, 0xa3063568, 0xa3063568}, {0xe79d2da5, 0xdbe42657, 0xa3063568, 0xa3063568}},
    {"zcsr0sg__c", {0x2756472c}, {0x2756472c}},
    {"zcsr0stlnc", {0x13206f5f, 0xfb7d6bd6, 0xf0c0cc57, 0x5add0207}, {0x13206f5f, 0xfb7d6bd6, 0xc0705ab2, 0x5add0207}},
    {"zcsr0stluc", {0x294d9d51, 0xccba8549, 0x924b2409, 0x2c652330}, {0xa57ba7f5, 0xccba8549, 0x109e66be, 0x2c652330}},
    {"zcsr0stunc", {0x18587cac, 0x0c2b94f5, 0x4111a476, 0x4111a476}, {0x1fe87b7d, 0xe2793a5b, 0x4111a476, 0x4111a476}},
    {"zcsr0stuuc", {0xbb1ced61, 0x52e176c9, 0xb1635df1, 0xb1635df1}, {0xbb1ced61, 0xd305ed85, 0xb1635df1, 0xb1635df1}},
    {"zcsr0tg__c", {0x1d269515}, {0x1d269515}},
    {"zcsr0thlnc", {0x91ec6fb1}, {0x91ec6fb1}},
    {"zcsr0thluc", {0x3ebd4b19}, {0x4231df73}},
    {"zcsr0thunc", {0xf6fbcf0b}, {0xf6fbcf0b}},
    {"zcsr0thuuc", {0x344d3aa4}, {0x9ebbfaa8}},
    {"zcsr0ttlnc", {0x2df71eff, 0xc7ed7983, 0x38fdcf03, 0x38fdcf03}, {0x2df71eff, 0xc7ed7983, 0x38fdcf03, 0x38fdcf03}},
    {"zcsr0ttluc", {0xcbedf793, 0x1f7ef117, 0xedddba03, 0xedddba03}, {0xcbedf793, 0x1f7ef117, 0xedddba03, 0xedddba03}},
    {"zcsr0ttunc", {0x021b6fe8, 0x846de7ac, 0x0bf1720d, 0x0bf1720d}, {0x3aa682a6, 0x846de7ac, 0x0bf1720d, 0x0bf1720d}},
    {"zcsr0ttuuc", {0xac290202, 0x7ecaa1d5, 0x027b6f3c, 0x027b6f3c}, {0xac290202, 0x7ecaa1d5, 0x027b6f3c, 0x027b6f3c}},
    {"zcsr1cal_f", {0xe4f6d474}, {0xe4f6d474}},
    {"zcsr1cau_f", {0x064de9a7}, {0x064de9a7}},
    {"zcsr1cd_nf", {0x18e03835, 0x70304a38, 0xd5face80, 0xd5face80}, {0x18e03835, 0x70304a38, 0xd5face80, 0xd5face80}},
    {"zcsr1cg__f", {0xcbf1cf03}, {0xcbf1cf03}},
    {"zcsr1cslnf", {0x4499f532}, {0x4499f532}},
    {"zcsr1csluf", {0x2b39098e}, {0x2b39098e}},
    {"zcsr1csunf", {0x0c1859c4}, {0x0c1859c4}},
    {"zcsr1csuuf", {0xba3b033d}, {0xba3b033d}},
    {"zcsr1ctlnf", {0xae494b35, 0x3353a3cc, 0x2126142d, 0x2126142d}, {0xae494b35, 0x3353a3cc, 0x2126142d, 0x2126142d}},
    {"zcsr1ctluf", {0x5e78eef1, 0xaccbf1e7, 0xf47c5e8f, 0xf47c5e8f}, {0x5e78eef1, 0xaccbf1e7, 0xf47c5e8f, 0xf47c5e8f}},
    {"zcsr1ctunf", {0xe8756d24, 0xbb1b6f79, 0x539da1a1, 0x539da1a1}, {0xe8756d24, 0xbb1b6f79, 0x539da1a1, 0x539da1a1}},
    {"zcsr1ctuuf", {0x51bbed10, 0xafd08392, 0xf9af061a, 0xf9af061a}, {0x51bbed10, 0xafd08392, 0xf9af061a, 0xf9af061a}},
    {"zcsr1nal_f", {0x5a2cd550}, {0x5a2cd550}},
    {"zcsr1nau_f", {0x1af208c2}, {0x1af208c2}},
    {"zcsr1nd_nf", {0x338a8037, 0x2b1ea33e, 0x647d9631, 0x647d9631}, {0x338a8037, 0x2b1ea33e, 0x647d9631, 0x647d9631}},
    {"zcsr1ng__f", {0x110cff2e}, {0x110cff2e}},
    {"zcsr1nhlnf", {0x04c90198}, {0x04c90198}},
    {"zcsr1nhluf", {0x569b35d6}, {0x569b35d6}},
    {"zcsr1nhunf", {0x904498f2}, {0x904498f2}},
    {"zcsr1nhuuf", {0x2ccfb2f3}, {0x2ccfb2f3}},
    {"zcsr1nslnf", {0x4516d517}, {0x4516d517}},
    {"zcsr1nsluf", {0xde577244}, {0xde577244}},
    {"zcsr1nsunf", {0x983287c6}, {0x983287c6}},
    {"zcsr1nsuuf", {0x5b2eac90}, {0x5b2eac90}},
    {"zcsr1ntlnf", {0xf0a84fad, 0x1d4bdba2, 0x0f9c7548, 0x43c3a420}, {0xfaf3f2ef, 0x64313933, 0x2b3777ef, 0x43c3a420}},
    {"zcsr1ntluf", {0x5e33657d, 0xc474a937, 0x395183f0, 0x2e89db9f}, {0x06592f01, 0xc474a937, 0xc32c174b, 0x2e89db9f}},
    {"zcsr1ntunf", {0x33d8ac69, 0xc406ad4a, 0x92b05cc4, 0x92b05cc4}, {0x4932d46e, 0x5da2c677, 0x92b05cc4, 0x92b05cc4}},
    {"zcsr1ntuuf", {0xe79d2da5, 0x91d49066, 0x0fd6459b, 0x0fd6459b}, {0xd9418855, 0x91d49066, 0x0fd6459b, 0x0fd6459b}},
    {"zcsr1sg__f", {0x2756472c}, {0x2756472c}},
    {"zcsr1stlnf", {0x13206f5f, 0xfb7d6bd6, 0xc6c76b85, 0x458449fc}, {0x8394e371, 0xe4f984fa, 0x4416baf8, 0x458449fc}},
    {"zcsr1stluf", {0x294d9d51, 0xccba8549, 0x7a47aa71, 0xcff636c9}, {0xa57ba7f5, 0xccba8549, 0x4a0e81d3, 0xcff636c9}},
    {"zcsr1stunf", {0x18587cac, 0x851a707c, 0x36e575ca, 0x36e575ca}, {0x1fe87b7d, 0xad4cd111, 0x36e575ca, 0x36e575ca}},
    {"zcsr1stuuf", {0xbb1ced61, 0x52e176c9, 0x18db2e38, 0x18db2e38}, {0xe9518e01, 0x52e176c9, 0x18db2e38, 0x18db2e38}},
    {"zcsr1tg__f", {0x1d269515}, {0x1d269515}},
    {"zcsr1thlnf", {0xff679424}, {0xff679424}},
    {"zcsr1thluf", {0x1cf1dbe0}, {0x1cf1dbe0}},
    {"zcsr1thunf", {0xa61925af}, {0xa61925af}},
    {"zcsr1thuuf", {0x1c04039a}, {0x1c04039a}},
    {"zcsr1ttlnf", {0x2df71eff, 0xc7ed7983, 0xa24b8902, 0xa24b8902}, {0x2df71eff, 0xc7ed7983, 0xa24b8902, 0xa24b8902}},
    {"zcsr1ttluf", {0xcbedf793, 0x1f7ef117, 0xb92a3376, 0xb92a3376}, {0xcbedf793, 0x1f7ef117, 0xb92a3376, 0xb92a3376}},
    {"zcsr1ttunf", {0x3aa682a6, 0x846de7ac, 0x3f519034, 0x3f519034}, {0x3aa682a6, 0x846de7ac, 0x3f519034, 0x3f519034}},
    {"zcsr1ttuuf", {0xac290202, 0x7ecaa1d5, 0xfc147ec1, 0xfc147ec1}, {0xac290202, 0x7ecaa1d5, 0xfc147ec1, 0xfc147ec1}},
};

// Looks up the line by its name and compares one word of it; which is the place in narrow or wide,
// 0 for a product and 1 to 3 for the solves.
static void expect_result(const char *member, int which, uint32_t bits) {
  for (const result &r : results) {
    if (std::strcmp(r.member, member) != 0) continue;
    // An expectation and not an assertion, so the test goes on and one run shows every member
    // whose bits have changed. The second value in the message is what the kernel has just made.
    EXPECT_EQ((wide_index ? r.wide : r.narrow)[which], bits) << member << ", result " << which;
    // The first line with the name decides; a second one with the same name would never be read.
    return;
  }
  // Reached only if no name was equal. A member that is new in the lists of kernels thus fails
  // until it has its line, instead of going unchecked.
  ADD_FAILURE() << "no line for " << member;
}

// Folds the results of 64 products into one word and compares it with the first of the member's
// line. run makes the actual call, so parallel and sequential kernels, which take different
// arguments, share this loop.
template <class T, class Run> static void check_product(const char *name, member me, const Run &run) {
  // Set to zero once and not for each seed, since the word covers all rounds together.
  uint32_t bits = 0;
  for (uint64_t seed = 1; seed <= seeds; ++seed) {
    const rough_matrix<T> m = with_long_row<T>(me, seed);
    // x and y are the same in every round; only the matrix changes with the seed. The matrix is
    // square, so n numbers are enough for both, also when a kernel takes it transposed.
    const std::vector<T> x = rough_numbers<T>(n, 2);
    // Drawn anew for each seed, because the kernel reads y, scales it by beta and writes over it.
    // Without that each round would start from the result of the last.
    std::vector<T> y = rough_numbers<T>(n, 3);
    run(m.a, x.data(), y.data());
    // All n numbers are folded, also those that a kernel was not asked for. In
    // products_with_longer_rows 130 of 131 are such, and a stray write to them would show as well.
    fold(bits, y);
  }
  expect_result(name, 0, bits);
}
// Becomes four arguments of a call, in the order that all kernels here share. The base is not
// among them: a kernel knows its own, so the matrix must be made for a member with the same one.
// The argument is evaluated four times and should be a plain name.
#define MATRIX(a) (a).values.data(), (a).indices.data(), (a).begins(), (a).ends()

// The first two arguments are the range of the work, here all of it in one call, and the next two
// the size of the matrix. The lambda needs no captures, as first, n, alpha and beta are static.
#define PAR(T, name)                                                                                                   \
  check_product<T>(#name, member_named(#name), [](const sparse_matrix<T> &a, const T *x, T *y) {                       \
    ZELK_SPBLAS(name##__mvout_par)(&first, &n, &n, &n, &alpha<T>, MATRIX(a), x, y, &beta<T>);                          \
  });
// Sequential kernels take no range, just the size. The condition is looked at when the test runs,
// so the call is compiled for the skipped names too and their kernels must still be declared and
// linked. Both macros compare with the same first word of a line, so a member in both lists must
// give the same bits either way.
#define SEQ(T, name)                                                                                                   \
  if (!std::strstr(#name, "nd_u")) /* the core library's work */                                                       \
    check_product<T>(#name, member_named(#name), [](const sparse_matrix<T> &a, const T *x, T *y) {                     \
      ZELK_SPBLAS(name##__mvout_seq)(&n, &n, &alpha<T>, MATRIX(a), x, y, &beta<T>);                                    \
    });

// The lists apply PAR to each of their members with its type, so a kernel added to a list is
// tested here without further work and only needs its line in the table.
TEST(csr_results, products) {
  ZELK_CSR_REAL_ROW_PRODUCTS(PAR);
  ZELK_CSR_REAL_SPREAD_PRODUCTS(PAR);
  ZELK_CSR_COMPLEX_ROW_PRODUCTS(PAR);
  ZELK_CSR_COMPLEX_SPREAD_PRODUCTS(PAR);
}
// These go through SEQ, with the whole matrix in one sequential call.
TEST(csr_results, whole_products) {
  ZELK_CSR_REAL_WHOLE_PRODUCTS(SEQ);
  ZELK_CSR_COMPLEX_WHOLE_PRODUCTS(SEQ);
}

// Doubles with 32-bit indices add up longer rows in another way. The first of eleven rows is enough to tell.
TEST(csr_results, products_with_longer_rows) {
  // The matrix still has 131 rows, but the kernel is told of eleven. All 131 hold 257 entries,
  // about two a row; the first eleven hold 127 + 10 = 137, more than twelve a row. It is static,
  // so the inner lambda can pass its address without capturing it.
  static const index_t rows = 11;
  // The name of the line and the member that shapes the matrix are given apart, as they differ
  // here: the line belongs to the kernel, the member only lends its triangle and base.
  const auto check = [](const char *name, member me, void(*kernel) ZELK_MVOUT_PAR_ARGS(index_t, double)) {
    check_product<double>(name, me, [=](const sparse_matrix<double> &a, const double *x, double *y) {
      // The range first to first is row 1 alone, the one with 127 entries. The other ten only
      // count for the size.
      kernel(&first, &first, &rows, &n, &alpha<double>, MATRIX(a), x, y, &beta<double>);
    });
  };
  // A general matrix would have its long row at the end, where this test doesn't look, so an upper
  // triangle is borrowed. Its base has to be that of the kernel: dcsr0 goes with dcsr0 here, and
  // dcsr1 with dcsr1 below.
  check("dcsr0ng__c/11", member_named("dcsr0ntunc"), ZELK_SPBLAS(dcsr0ng__c__mvout_par));
  check("dcsr1ng__f/11", member_named("dcsr1ntunf"), ZELK_SPBLAS(dcsr1ng__f__mvout_par));
}

// Solves with the same 64 matrices for one vector and for seven, the latter with and without
// memory, and compares three words of the member's line. Both kernels are passed as typed
// pointers, so one with other arguments doesn't compile.
template <class T> static void check_solves(const char *name, member me, void(*one) ZELK_SVOUT_SEQ_ARGS(index_t, T),
                                            void(*many) ZELK_SMOUT_PAR_ARGS(index_t, T)) {
  // ld is the distance between neighbouring rows or columns of the right-hand sides: 7 if they are
  // stored by rows, 131 if by columns. Either way they fill n * count = 917 numbers without gaps.
  // Seven is odd, so columns taken in pairs or fours leave some over.
  const index_t count = 7, ld = me.layout == layout::row_major ? count : n, none = 0;
  // of_many has a word for each state of memory, with enough first. They are kept apart because a
  // kernel may add up in another order when it gets no memory: scsr0ntlnc has 0xba6a3d0e and
  // 0x5efcbc2a, while scsr0nd_nc has 0xba95c3a1 for both.
  uint32_t of_one = 0, of_many[2] = {};
  for (uint64_t seed = 1; seed <= seeds; ++seed) {
    const rough_matrix<T> m = with_long_row<T>(me, seed);
    std::vector<T> x = rough_numbers<T>(n, 2);
    // The solution replaces the right-hand side in x, which is why x is drawn again for each seed.
    one(&n, &alpha<T>, MATRIX(m.a), x.data());
    fold(of_one, x);
    for (const bool memory_is_short : {false, true}) {
      // Also solved in place, so both passes need fresh sides to start from the same numbers. They
      // are made before allocations are refused, so only the kernel has to do without.
      std::vector<T> sides = rough_numbers<T>(n * count, 2);
      zelk_core_refuse_allocations(memory_is_short);
      // Here the range counts right-hand sides and not rows: first to count is all seven in one
      // call.
      many(&first, &count, &n, &count, &alpha<T>, MATRIX(m.a), sides.data(), &ld, &none);
      // Lifted right after the call, whether it was set or not. Otherwise the refusal would last
      // into the next seed and into the tests that follow.
      zelk_core_refuse_allocations(false);
      // The flag is the index: false goes to the first word and true to the second.
      fold(of_many[memory_is_short], sides);
    }
  }
  // The places 1 to 3 must keep to the order that result gives for its words. Place 0 is left to
  // the tests of products, which find the same line if the member is multiplied too.
  expect_result(name, 1, of_one);
  expect_result(name, 2, of_many[0]);
  expect_result(name, 3, of_many[1]);
}
// One member name gives both kernels, the sequential one for a single vector and the parallel one
// for several, so a member in the lists of solves must have both.
#define SOLVES(T, name)                                                                                                \
  check_solves<T>(#name, member_named(#name), ZELK_SPBLAS(name##__svout_seq), ZELK_SPBLAS(name##__smout_par));

// Real and complex members alike go through check_solves, so each of them needs a line with all
// four words.
TEST(csr_results, solves) {
  ZELK_CSR_REAL_SOLVES(SOLVES);
  ZELK_CSR_COMPLEX_SOLVES(SOLVES);
}

} // namespace zelk::ZELK_WIDTH::test
