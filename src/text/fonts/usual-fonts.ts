const LATIN =
  'Aptos,Arial,Calibri,Cambria,Consolas,Courier New,Georgia,Segoe UI,Tahoma,Times New Roman,Trebuchet MS,Verdana'
/** The last six are those of official letters. */
const CHINESE = '宋体,黑体,楷体,仿宋,等线,微软雅黑,仿宋_GB2312,楷体_GB2312,方正小标宋简体,华文中宋,华文仿宋,华文楷体'

/** What documents are mostly written in, in the order in which people who read a language look for it. */
export function usualFonts(locale: string): readonly string[] {
  const lists = locale.startsWith('zh') ? [CHINESE, LATIN] : [LATIN, CHINESE]
  return lists.flatMap((list) => list.split(','))
}
