import type { PptxElement, PptxParagraph, PptxRun, PptxRunStyle, PptxTextElement } from '../../model'

type Letters = Pick<PptxRunStyle, 'fontFamily' | 'fontSize' | 'color'>
const LETTERS = ['fontFamily', 'fontSize', 'color'] as const satisfies readonly (keyof Letters)[]

/** What makes a paragraph a plain one or an item of a numbered list, whatever its layout has. */
const LIST = [
  ...(['bullet', 'bulletChar', 'bulletImage', 'bulletFontFamily', 'bulletColor', 'bulletSize'] as const),
  ...(['autoNumber', 'autoNumberStart', 'marginLeft', 'indent'] as const),
]

const nameOf = (run: PptxRunStyle, field: keyof Letters) => run.themeRefs?.[field] ?? run[field]

/** What most letters of a level are seen with, whether it is theirs or the theme's. */
function usual({ paragraphs }: PptxTextElement, ofLevel: number, field: keyof Letters): string | number | undefined {
  const counts = new Map<string | number | undefined, number>()
  for (const { level = 0, runs } of paragraphs) {
    if (level !== ofLevel) continue
    for (const run of runs) counts.set(run[field], (counts.get(run[field]) ?? 0) + run.text.length)
  }
  return [...counts].toSorted(([, one], [, other]) => other - one)[0]?.[0]
}

/** Black, white and greys are no choice of colour, but what letters have anyway. */
function isPlainColor(name: string | number | undefined): boolean {
  if (/^theme:(?:tx1|bg1|dk1|lt1)\b/.test(String(name))) return true
  const [, ...digits] = /^#(..)(..)(..)/.exec(String(name)) ?? []
  const values = digits.map((one) => Number.parseInt(one, 16))
  return values.length > 0 && Math.max(...values) - Math.min(...values) < 24
}

function levelOf({ paragraphs }: PptxTextElement, level = 0) {
  const {
    runs = [],
    endRunStyle,
    lineSpacing,
    align,
  } = paragraphs.find((one) => (one.level ?? 0) === level) ?? paragraphs[0] ?? {}
  return { run: runs[0] ?? endRunStyle ?? {}, lineSpacing, align }
}

/** Letters as they are, which are left to a place that wants them in its own colour. */
function withColorWantedBy(run: PptxRun, { color, fillGradient, themeRefs }: PptxRunStyle): PptxRun {
  const wantedPaint = {
    ...(color !== undefined && { color }),
    ...(fillGradient && { fillGradient }),
    ...(themeRefs?.color && { themeRefs: { color: themeRefs.color } }),
  }
  return { ...run, own: (run.own ?? []).filter((name) => name !== 'color'), wantedPaint }
}

/** A run with some of its letters' look as another one has it, and not of its own. */
function withLettersOf(run: PptxRun, other: PptxRunStyle, fields: readonly (keyof Letters)[]): PptxRun {
  const next: Record<string, unknown> = {
    ...run,
    own: run.own?.filter((name) => !fields.includes(name as keyof Letters)),
  }
  const refs: Record<string, string> = { ...run.themeRefs }
  for (const field of fields) {
    next[field] = other[field]
    delete refs[field]
    if (other.themeRefs?.[field]) refs[field] = other.themeRefs[field]
  }
  const { own, themeRefs: _, ...rest } = next as unknown as PptxRun
  const given = Object.fromEntries(
    Object.entries(rest).filter(([, value]) => value !== undefined),
  ) as unknown as PptxRun
  return { ...given, ...(own?.length && { own }), ...(Object.keys(refs).length > 0 && { themeRefs: refs }) }
}

const withOwn = <Record extends { readonly own?: readonly string[] }>(record: Record, names: readonly string[]) => ({
  ...record,
  own: [...new Set([...(record.own ?? []), ...names])],
})

/** Some words name the font that the others have from the theme: all of them look alike, in another theme as well. */
export function withFontOfTheme(text: PptxTextElement): PptxTextElement {
  const runs = text.paragraphs.flatMap((paragraph) => paragraph.runs)
  const refOf = ({ fontFamily }: PptxRun) =>
    runs.find((one) => one.fontFamily === fontFamily && one.themeRefs?.fontFamily)?.themeRefs?.fontFamily
  const isNamed = (run: PptxRun) => run.fontFamily !== undefined && !run.themeRefs?.fontFamily && refOf(run)
  if (!runs.some(isNamed)) return text
  const restyled = (run: PptxRun): PptxRun =>
    isNamed(run) ? { ...run, themeRefs: { ...run.themeRefs, fontFamily: refOf(run)! } } : run
  return { ...text, paragraphs: text.paragraphs.map((one) => ({ ...one, runs: one.runs.map(restyled) })) }
}

/**
 * A text that is on its way from its layout to one of another presentation. Fonts, sizes and blacks that it has throughout
 * are left to the layout, whoever gave them; what stands out from it stays, and so does everything else of its own.
 */
export function lookOnTheWay(text: PptxTextElement, place: PptxElement | undefined): PptxTextElement {
  if (place?.type !== 'text') return text
  const isTitle = /^(?:title|ctrTitle)$/.test(text.placeholder?.type ?? '')
  const paragraphs = text.paragraphs.map((paragraph): PptxParagraph => {
    const { level = 0, runs, bullet, autoNumber } = paragraph
    const model = levelOf(place, level)
    const restyled = runs.map((run) => {
      const left = LETTERS.filter((field) => {
        if (run[field] !== usual(text, level, field)) return false
        return field !== 'color' || (isPlainColor(nameOf(run, field)) && !run.hyperlink && !run.hyperlinkAction)
      })
      const sized = withLettersOf(
        run,
        model.run,
        left.filter((field) => field !== 'color'),
      )
      return left.includes('color') ? withColorWantedBy(sized, model.run) : sized
    })
    const { lineSpacing, align, own, ...rest } = paragraph
    // Lines of a given height are made for letters of one size.
    const spacing = lineSpacing?.unit === 'pt' ? model.lineSpacing : lineSpacing
    // Titles stand in line with the others here.
    const side = isTitle ? model.align : align
    const left = isTitle ? own?.filter((name) => name !== 'align') : own
    const spaced = {
      ...rest,
      ...(spacing && { lineSpacing: spacing }),
      ...(side && { align: side }),
      ...(left?.length && { own: left }),
    }
    const kept =
      isTitle || (bullet && !autoNumber) ? spaced : withOwn(autoNumber ? spaced : { ...spaced, bullet: false }, LIST)
    return { ...kept, runs: restyled }
  })
  return { ...text, paragraphs }
}

/** Letters as large and on the side where they were, for a text that has just the room for them. */
export const withSizesOf = (before: PptxTextElement, text: PptxTextElement): PptxTextElement => ({
  ...text,
  paragraphs: text.paragraphs.map((paragraph, index) => ({
    ...paragraph,
    align: before.paragraphs[index]!.align ?? 'l',
    ...(before.paragraphs[index]!.lineSpacing && { lineSpacing: before.paragraphs[index]!.lineSpacing }),
    runs: paragraph.runs.map((run, at) => {
      const { fontSize } = before.paragraphs[index]!.runs[at]!
      return fontSize === undefined ? run : { ...run, fontSize }
    }),
  })),
})

/** Words that were larger or smaller than their text are so beside its new letters as well. */
export function withRelativeSizes(before: PptxTextElement, text: PptxTextElement): PptxTextElement {
  const paragraphs = text.paragraphs.map((paragraph, index): PptxParagraph => {
    const { level = 0, runs } = before.paragraphs[index]!
    const [size, now] = [before, text].map((one) => Number(usual(one, level, 'fontSize')))
    return {
      ...paragraph,
      runs: paragraph.runs.map((run, at) => {
        const { fontSize = size } = runs[at]!
        return !size || !now || fontSize === size ? run : { ...run, fontSize: Math.round((fontSize! * now) / size) }
      }),
    }
  })
  return { ...text, paragraphs }
}
