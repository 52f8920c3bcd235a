/** Hundredths of the size that the letters from the space to "~" are wide in Calibri, two digits each. */
const WIDTHS = (
  '2333405051716822303050502531253951515151515151515151272750505046895854536249466362253252428565665267' +
  '544649645789524947313931505029485342535031475323244523805353535335393353457143454031463150'
)
  .match(/../g)!
  .map(Number)

/** Other common fonts compared with that. */
const FAMILIES: readonly (readonly [RegExp, number])[] = [
  [/narrow|condensed/i, 0.91],
  [/verdana|dejavu/i, 1.28],
  [/arial|helvetica|segoe|roboto|inter|liberation sans|open sans|tahoma|trebuchet/i, 1.11],
  [/aptos|noto sans|century|franklin|georgia|bookman|palatino/i, 1.09],
]

/** Other letters, in hundredths of the size. */
const SCRIPTS: readonly (readonly [RegExp, number])[] = [
  [/\p{M}/u, 0],
  [/[\u1100-\u11ff\u2e80-\ufaff\uff00-\uff60\uffe0-\uffe6]|[\u{1f300}-\u{3ffff}]/u, 100],
  [/[\u0590-\u08ff]/, 46],
]

/** Bold letters compared with plain ones. */
const boldness = (fontFamily: string): number => (/georgia|bookman/i.test(fontFamily) ? 1.16 : 1.05)

/** About how wide a text is, as a share of its size. */
export function widthEstimate(text: string, fontFamily = '', isBold = false): number {
  let width = 0
  for (const letter of text) {
    const code = letter.codePointAt(0)!
    width += WIDTHS[code - 32] ?? SCRIPTS.find(([letters]) => letters.test(letter))?.[1] ?? 53
  }
  // A little more than that, since a line too many is worse than a smaller letter.
  const family = FAMILIES.find(([pattern]) => pattern.test(fontFamily))?.[1] ?? 1
  return (width / 100) * 1.03 * family * (isBold ? boldness(fontFamily) : 1)
}
