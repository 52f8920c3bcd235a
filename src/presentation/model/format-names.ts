/**
 * Turns space-separated text into the lists of names for numbering, word art and layouts, which
 * are built once when the module loads and keep the order written here. The split is at every
 * single space, so each joined piece but the last must end with one: without it, "alphaUcPeriod"
 * and "arabic1Minus" would become the single entry "alphaUcPeriodarabic1Minus", and a doubled
 * space would add an empty name. The lists are typed as plain strings, so the compiler doesn't
 * notice a misspelt name. This constant must stay above the lists, since they call it while the
 * module is being evaluated.
 */
const names = (text: string): readonly string[] => text.split(' ')

/** The numbering schemes of slide text. Those of other scripts are written with Western digits. */
export const AUTO_NUMBER_SCHEMES = names(
  'alphaLcParenBoth alphaLcParenR alphaLcPeriod alphaUcParenBoth alphaUcParenR alphaUcPeriod ' +
    'arabic1Minus arabic2Minus arabicDbPeriod arabicDbPlain arabicParenBoth arabicParenR ' +
    'arabicPeriod arabicPlain circleNumDbPlain circleNumWdBlackPlain circleNumWdWhitePlain ' +
    'ea1ChsPeriod ea1ChsPlain ea1ChtPeriod ea1ChtPlain ea1JpnChsDbPeriod ea1JpnKorPeriod ' +
    'ea1JpnKorPlain hebrew2Minus hindiAlpha1Period hindiAlphaPeriod hindiNumParenR hindiNumPeriod ' +
    'romanLcParenBoth romanLcParenR romanLcPeriod romanUcParenBoth romanUcParenR romanUcPeriod ' +
    'thaiAlphaParenBoth thaiAlphaParenR thaiAlphaPeriod thaiNumParenBoth thaiNumParenR thaiNumPeriod',
)

/** How word art bends its text. */
export const TEXT_WARPS = names(
  'textNoShape textPlain textStop textTriangle textTriangleInverted textChevron textChevronInverted ' +
    'textRingInside textRingOutside textArchUp textArchDown textCircle textButton textArchUpPour ' +
    'textArchDownPour textCirclePour textButtonPour textCurveUp textCurveDown textCanUp textCanDown textWave1 ' +
    'textWave2 textDoubleWave1 textWave4 textInflate textDeflate textInflateBottom textDeflateBottom ' +
    'textInflateTop textDeflateTop textDeflateInflate textDeflateInflateDeflate textFadeRight textFadeLeft ' +
    'textFadeUp textFadeDown textSlantUp textSlantDown textCascadeUp textCascadeDown',
)

/** What layouts are for. */
export const SLIDE_LAYOUT_TYPES = names(
  'title tx twoColTx tbl txAndChart chartAndTx dgm chart txAndClipArt clipArtAndTx titleOnly blank txAndObj ' +
    'objAndTx objOnly obj txAndMedia mediaAndTx objOverTx txOverObj txAndTwoObj twoObjAndTx twoObjOverTx ' +
    'fourObj vertTx clipArtAndVertTx vertTitleAndTx vertTitleAndTxOverChart twoObj objAndTwoObj twoObjAndObj ' +
    'cust secHead twoTxTwoObj objTx picTx',
)
