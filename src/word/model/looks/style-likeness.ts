import type { TextFormat } from '../records/format'
import type { WordStyle } from '../records/style'
import { stableStringify } from '../stable-json'

/** Files keep measures to a fraction, so what a new document says is a hair off once it was saved. */
const rounded = <Format extends object>(format: Format | undefined) =>
  Object.fromEntries(
    Object.entries(format ?? {}).map(([name, value]) => [
      name,
      typeof value === 'number' ? Math.round(value * 100) / 100 : value,
    ]),
  )

/** One font for all letters, said once or for each kind of them. */
function withoutEqualSlots({ fontSlots, ...format }: TextFormat): TextFormat {
  const isOne = fontSlots && Object.values(fontSlots).every((font) => font === format.fontFamily)
  return fontSlots && !isOne ? { ...format, fontSlots } : format
}

/** What says nothing of the look, or is known of styles from files only. */
const UNSEEN = {
  listId: undefined,
  listLevel: undefined,
  quickStyle: undefined,
  builtIn: undefined,
  __docxTableDefaultKeys: undefined,
  __docxDocumentDefaultFontSizePt: undefined,
  __docxNavigationOutlineLevel: undefined,
}

function lookOf({ name, outlineLevel, textFormat = {}, paragraphFormat, ...style }: WordStyle): string {
  const heading = /^heading ([1-9])$/i.exec(name)?.[1]
  return stableStringify({
    ...style,
    ...UNSEEN,
    name: name.toLowerCase(),
    outlineLevel: outlineLevel ?? (heading && Number(heading) - 1),
    textFormat: rounded(withoutEqualSlots(textFormat)),
    paragraphFormat: rounded(paragraphFormat),
  })
}

/** Whether styles of two documents look alike; the numbers of their lists are those of their documents. */
export const looksAlike = (a: WordStyle, b: WordStyle): boolean => lookOf(a) === lookOf(b)
