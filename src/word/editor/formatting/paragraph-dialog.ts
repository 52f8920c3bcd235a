import { ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import { typedDecimal } from '@/text/numbers'
import { colorCss, type TabStop } from '@/word/model'
import { LENGTH_UNITS, typedLength } from '../sections/page-lengths'
import type { ParagraphPatch, SelectionFormat } from './paragraph-formatting'

export const LINE_UNITS = ['multiple', 'exact', 'atLeast'] as const
export type LineUnit = (typeof LINE_UNITS)[number]
export const INDENT_UNITS = ['pt', 'characters'] as const
export type IndentUnit = (typeof INDENT_UNITS)[number]

/** What the paragraph dialog shows: numbers as they are typed. */
export interface ParagraphDraft {
  readonly lineSpacing: string
  /** Of the number in `lineSpacing`: lines, or points that each line has exactly or at least. */
  readonly lineUnit: LineUnit
  readonly spaceBefore: string
  readonly spaceAfter: string
  readonly leftIndent: string
  readonly rightIndent: string
  readonly firstLineIndent: string
  readonly firstLineUnit: IndentUnit
  readonly alignment: string
  readonly border: string
  /** "#" and six digits. */
  readonly shading: string
  readonly keepWithNext: boolean
  readonly keepLines: boolean
  readonly pageBreakBefore: boolean
  readonly listType: string
  readonly listLevel: string
  readonly tabStops: readonly TabStop[]
}

export interface ParagraphDialog {
  readonly paragraphDialogOpen: Ref<boolean>
  readonly paragraphDraft: ShallowRef<ParagraphDraft>
  openParagraphDialog(): void
  applyParagraphDialog(): void
  /** A number of lines, or "options", "space-before" or "space-after". */
  selectLineSpacing(id: string): void
}

const MOST_POINTS = 1584
const MOST_CHARACTERS = 40
const MOST_LINES = 10

const OTHER_SIDE: Readonly<Record<string, TabStop['alignment']>> = { left: 'right', right: 'left', end: 'left' }

/** Records of lines from right to left say "left" where these begin; people say what they see. */
const seenStops = (stops: readonly TabStop[], { rightToLeft }: SelectionFormat): readonly TabStop[] =>
  rightToLeft ? stops.map((stop) => ({ ...stop, alignment: OTHER_SIDE[stop.alignment] ?? stop.alignment })) : stops

/** The fields of the indents that people see on the left and on the right. */
const seenIndents = ({ rightToLeft }: SelectionFormat) =>
  rightToLeft ? (['rightIndentPt', 'leftIndentPt'] as const) : (['leftIndentPt', 'rightIndentPt'] as const)

/** What stands in the dialog for a format. `unit` is that of indents where there is none yet. */
export function paragraphDraftOf(format: SelectionFormat, unit: IndentUnit = 'pt'): ParagraphDraft {
  const shown = (value = 0) => String(Math.round(value * 100) / 100)
  const { lineHeightRule: rule, __firstLineIndentChars: characters, firstLineIndentPt } = format
  const [left, right] = seenIndents(format)
  return {
    lineSpacing: shown(rule?.pt ?? format.lineSpacing ?? 1.15),
    lineUnit: rule?.rule ?? 'multiple',
    firstLineUnit: characters ? 'characters' : firstLineIndentPt ? 'pt' : unit,
    spaceBefore: shown(format.spaceBeforePt),
    spaceAfter: shown(format.spaceAfterPt),
    leftIndent: shown(format[left]),
    rightIndent: shown(format[right]),
    firstLineIndent: shown(characters || firstLineIndentPt),
    alignment: format.alignment ?? (format.rightToLeft ? 'right' : 'left'),
    border: format.borderPreset ?? 'none',
    shading: colorCss(format.shading) ?? '#FFFFFF',
    keepWithNext: format.keepWithNext === true,
    keepLines: format.keepLinesTogether === true,
    pageBreakBefore: format.pageBreakBefore === true,
    listType: format.listType ?? 'none',
    listLevel: String(format.listLevel ?? 0),
    tabStops: seenStops(format.tabStops ?? [], format),
  }
}

/** A number as typed, within its range; the current value where nothing can be read. */
function read(text: string, current: number, least: number, most: number): number {
  const value = text.trim() === '' ? Number.NaN : typedDecimal(text)
  return Math.min(most, Math.max(least, Number.isFinite(value) ? value : current))
}

/** Points as typed, to a hundredth. The ruler counts in centimetres, and so do people. */
function pointsOf(text: string): number | undefined {
  const pixels = typedLength(text, 'pt')
  return pixels === undefined ? undefined : Math.round((pixels / LENGTH_UNITS.pt) * 100) / 100
}

/** A removed stop may come from the style, which keeps it until the paragraph clears it. */
function removedTabStops(draft: ParagraphDraft, opened: ParagraphDraft): TabStop[] {
  const kept = new Set(draft.tabStops.map(({ positionPt }) => positionPt))
  const removed = opened.tabStops.filter(({ positionPt }) => !kept.has(positionPt))
  return removed.map(({ positionPt }) => ({ positionPt, alignment: 'clear' }))
}

/**
 * What applying the dialog writes. Only what differs from the draft that it opened with: the paragraphs of a selection
 * keep what they don't share and nobody touched.
 */
export function paragraphDialogFormat(
  draft: ParagraphDraft,
  opened: ParagraphDraft,
  current: SelectionFormat,
): ParagraphPatch {
  const indent = (text: string, value = 0) => read(String(pointsOf(text)), value, -MOST_POINTS, MOST_POINTS)
  const space = (text: string, value = 0) => read(String(pointsOf(text)), value, 0, MOST_POINTS)
  const lineHeight = (): ParagraphPatch => {
    const lineSpacing = draft.lineSpacing.replace(/\s*(?:pt|磅)\s*$/i, '')
    // Nobody means lines that are 28 times as high.
    const isInPoints = lineSpacing !== draft.lineSpacing || Number(lineSpacing) > MOST_LINES
    const rule = draft.lineUnit === 'multiple' && isInPoints ? 'exact' : draft.lineUnit
    if (rule === 'multiple') return { lineSpacing: read(lineSpacing, current.lineSpacing ?? 1.15, 0.5, MOST_LINES) }
    return { lineHeightRule: { rule, pt: read(lineSpacing, current.lineHeightRule?.pt ?? 12, 1, MOST_POINTS) } }
  }
  const firstLine = (): ParagraphPatch => {
    if (draft.firstLineUnit === 'pt')
      return { firstLineIndentPt: indent(draft.firstLineIndent, current.firstLineIndentPt) }
    const characters = read(
      draft.firstLineIndent,
      current.__firstLineIndentChars ?? 0,
      -MOST_CHARACTERS,
      MOST_CHARACTERS,
    )
    // Programs that know no characters take the points.
    return { firstLineIndentPt: characters * (current.fontSizePt ?? 12), __firstLineIndentChars: characters }
  }
  const [left, right] = seenIndents(current)
  const whole: { readonly [Field in keyof ParagraphDraft]: () => ParagraphPatch } = {
    lineSpacing: lineHeight,
    lineUnit: lineHeight,
    spaceBefore: () => ({ spaceBeforePt: space(draft.spaceBefore, current.spaceBeforePt) }),
    spaceAfter: () => ({ spaceAfterPt: space(draft.spaceAfter, current.spaceAfterPt) }),
    leftIndent: () => ({ [left]: indent(draft.leftIndent, current[left]) }),
    rightIndent: () => ({ [right]: indent(draft.rightIndent, current[right]) }),
    firstLineIndent: firstLine,
    firstLineUnit: firstLine,
    alignment: () => ({ alignment: draft.alignment }),
    border: () => ({ borderPreset: draft.border as NonNullable<SelectionFormat['borderPreset']> }),
    shading: () => ({ shading: draft.shading === 'none' ? 'auto' : draft.shading.replace(/^#/, '') }),
    keepWithNext: () => ({ keepWithNext: draft.keepWithNext }),
    keepLines: () => ({ keepLinesTogether: draft.keepLines }),
    pageBreakBefore: () => ({ pageBreakBefore: draft.pageBreakBefore }),
    listType: () => ({
      listType: draft.listType === 'none' ? null : (draft.listType as NonNullable<SelectionFormat['listType']>),
    }),
    listLevel: () =>
      draft.listType === 'none' ? {} : { listLevel: Math.round(read(draft.listLevel, current.listLevel ?? 0, 0, 8)) },
    tabStops: () => ({ tabStops: [...seenStops(draft.tabStops, current), ...removedTabStops(draft, opened)] }),
  }
  const changed = (Object.keys(whole) as (keyof ParagraphDraft)[]).filter((field) => draft[field] !== opened[field])
  return Object.assign({}, ...changed.map((field) => whole[field]())) as ParagraphPatch
}

/** The stops with one more, in order; a stop at the same place gives way. Nothing when no place can be read. */
export function addTabStop(
  stops: readonly TabStop[],
  position: string,
  alignment: TabStop['alignment'],
  leader: string,
): readonly TabStop[] | undefined {
  const positionPt = pointsOf(position)
  if (positionPt === undefined || Math.abs(positionPt) > MOST_POINTS) return undefined
  const stop: TabStop = { positionPt, alignment, ...(leader === 'none' ? {} : { leader }) }
  return [...stops.filter((one) => one.positionPt !== positionPt), stop].sort((a, b) => a.positionPt - b.positionPt)
}

export function useDocxParagraphDialog(
  selectionFormat: () => SelectionFormat,
  applyParagraphFormat: (format: ParagraphPatch) => void,
  locale: () => string,
): ParagraphDialog {
  const paragraphDialogOpen = ref(false)
  let opened = paragraphDraftOf({})
  const paragraphDraft = shallowRef(opened)

  function openParagraphDialog() {
    paragraphDraft.value = opened = paragraphDraftOf(selectionFormat(), locale().startsWith('zh') ? 'characters' : 'pt')
    paragraphDialogOpen.value = true
  }

  return {
    paragraphDialogOpen,
    paragraphDraft,
    openParagraphDialog,
    applyParagraphDialog() {
      const format = paragraphDialogFormat(paragraphDraft.value, opened, selectionFormat())
      if (Object.keys(format).length) applyParagraphFormat(format)
      paragraphDialogOpen.value = false
    },
    selectLineSpacing(id) {
      const { spaceBeforePt = 0, spaceAfterPt = 0 } = selectionFormat()
      if (id === 'options') openParagraphDialog()
      else if (id === 'space-before') applyParagraphFormat({ spaceBeforePt: spaceBeforePt > 0 ? 0 : 12 })
      else if (id === 'space-after') applyParagraphFormat({ spaceAfterPt: spaceAfterPt > 0 ? 0 : 8 })
      else if (Number.isFinite(Number(id))) applyParagraphFormat({ lineSpacing: Number(id) })
    },
  }
}
