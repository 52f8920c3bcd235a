/*
 * Builds the complete style that a `style.set` command carries by laying the named fields over the
 * stored style with the same id. Text and paragraph formats are merged field by field, the rest is
 * replaced as a whole, and null removes a field at either level.
 */
import type { AiCommandInput } from '@/core/ai'
import type { DocxCommand, LineHeightRule, ParagraphFormat, WordDocument, WordStyle } from '@/word/model'
import { invalid } from '../errors'

type Fields = Readonly<Record<string, unknown>>

/** What is named takes the place of what was there; null takes it away. */
function patched(format: Fields | undefined, patch: Fields | undefined): Fields | undefined {
  // With { a: 1, b: 2 } stored, the patch { a: null } gives { b: 2 }; a format left with no fields
  // becomes undefined and drops out of the style.
  if (!patch) return format
  const entries = Object.entries({ ...format, ...patch }).filter(([, value]) => value !== null)
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

/** A style with what is named changed, or a new one. */
export function changeStyle(document: WordDocument, command: AiCommandInput): DocxCommand<'style.set'> {
  const { style: given } = command as AiCommandInput & { readonly style: Partial<WordStyle> & { readonly id: string } }
  const old = document.styles.find(({ id }) => id === given.id)
  const { textFormat, paragraphFormat, ...own } = given
  if (!old && given.name === undefined) throw invalid('A new style needs a name.', { path: 'style.name' })
  const { styleId, listType, listLevel, outlineLevel, lineHeightRule, ...paragraph } = (paragraphFormat ??
    {}) as ParagraphFormat & {
    readonly styleId?: unknown
    readonly outlineLevel?: number | null
    readonly lineHeightRule?: LineHeightRule | null
  }
  if (styleId !== undefined || listType !== undefined || listLevel !== undefined) {
    const message = 'Styles hold neither other styles nor lists: use basedOn, and paragraph.format for lists.'
    throw invalid(message, { path: 'style.paragraphFormat' })
  }
  // Rule and spacing exclude each other, so setting one writes null over the other and `patched`
  // removes it. If both are given, the second spread wins and the spacing stays.
  const lines = {
    ...(lineHeightRule !== undefined && { __docxStyleLineHeightRule: lineHeightRule, lineSpacing: null }),
    ...(paragraph.lineSpacing !== undefined && {
      lineSpacing: paragraph.lineSpacing,
      __docxStyleLineHeightRule: null,
    }),
  }
  // The outline level moves out of the paragraph format onto the style itself, where one given
  // directly in `own` overrides it.
  const style = {
    ...old,
    ...(outlineLevel !== undefined && { outlineLevel }),
    ...own,
    textFormat: patched(old?.textFormat, textFormat),
    paragraphFormat: patched(old?.paragraphFormat, { ...paragraph, ...lines }),
  }
  const kept = Object.entries(style).filter(([, value]) => value !== undefined && value !== null)
  return { type: 'style.set', style: Object.fromEntries(kept) as unknown as WordStyle }
}
