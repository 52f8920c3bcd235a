import type { Inheriting, PptxElement, PptxTextElement, PptxTheme } from '@/presentation/model'
import { isEqual } from '@/schema'
import { withFields } from './themed'

type Fields = Readonly<Record<string, unknown>>

/** What a place of a layout says of the shape in it. */
const SHAPE =
  /^(?:rotation|fill.*|border.*|line|padding|verticalAlign|anchorCenter|textDirection|wrap|column.*|autoFit|defaultRunStyle)$/
/** What it says of the text, rather than what the text says. */
const TEXT = /^(?!(?:runs|endRunStyle|anchors|level|themeRefs|own|text|fieldType|fieldId|math|language|hyperlink.*)$)/

/** A bullet stands where both together say: one of its own and one of another place would mix up the levels of a list. */
const INDENTS = ['marginLeft', 'indent']

/** What was found with what its new place says, but for what it was given itself. */
function passedOn<T extends object>(found: T, old: object, next: object, theme: PptxTheme | undefined, look = TEXT): T {
  const [{ own = [], ...given }, before, after] = [found as Fields & Inheriting, old as Fields, next as Fields]
  const isInherited = (name: string) => !own.includes(name) && isEqual(given[name], before[name])
  const isPassedOn = (name: string) => (INDENTS.includes(name) ? INDENTS.every(isInherited) : isInherited(name))
  const all = [...new Set([...Object.keys(old), ...Object.keys(next)])].filter((name) => look.test(name))
  const names = all.filter((name) => isPassedOn(name) && !isEqual(before[name], after[name]))
  // It stays its own where the new place happens to say the same, for the next one may not.
  const alike = all.filter((name) => !own.includes(name) && !isPassedOn(name) && isEqual(given[name], after[name]))
  const record = alike.length > 0 ? { ...found, own: [...own, ...alike] } : found
  if (names.length === 0) return record
  const isOf = (path: string) => names.some((name) => path === name || path.startsWith(`${name}.`))
  const refs = Object.entries(after.themeRefs ?? {}).filter(([path]) => isOf(path))
  const fields = Object.fromEntries(names.map((name) => [name, after[name] ?? null]))
  return withFields(record, { ...fields, ...(refs.length > 0 && { themeRefs: Object.fromEntries(refs) }) }, theme)
}

function levelOf({ paragraphs, defaultRunStyle = {} }: PptxTextElement, level = 0) {
  const paragraph = paragraphs.find((one) => (one.level ?? 0) === level) ?? paragraphs[0]
  return { paragraph: paragraph ?? {}, run: paragraph?.runs[0] ?? paragraph?.endRunStyle ?? defaultRunStyle }
}

/** A text that goes from one place to that of another layout, with all that it had been given itself. */
export function movedText(
  element: PptxTextElement,
  old: PptxElement | undefined,
  place: PptxElement,
  theme: PptxTheme | undefined,
): PptxTextElement {
  const { x, y, width, height } = place
  const { hasCustomPrompt: _, ...placeholder } = place.placeholder!
  const moved: PptxTextElement = { ...element, placeholder, x, y, width, height, sourceTransform: { inherited: true } }
  if (old?.type !== 'text' || place.type !== 'text') return moved
  return {
    ...passedOn(moved, old, place, theme, SHAPE),
    paragraphs: element.paragraphs.map((paragraph) => {
      const [before, after] = [levelOf(old, paragraph.level), levelOf(place, paragraph.level)]
      const restyled = <T extends object>(run: T) => passedOn(run, before.run, after.run, theme)
      return {
        ...passedOn(paragraph, before.paragraph, after.paragraph, theme),
        runs: paragraph.runs.map(restyled),
        ...(paragraph.endRunStyle && { endRunStyle: restyled(paragraph.endRunStyle) }),
      }
    }),
  }
}
