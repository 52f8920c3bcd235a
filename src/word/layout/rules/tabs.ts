import { nextTabStop, type ParagraphFormat, type TabStop } from '@/word/model'

export interface FoundTabStop {
  /** One of the paragraph's own. */
  readonly explicit: boolean
  readonly alignment: string
  readonly leader: string
  /** Points from the paragraph's left edge. */
  readonly position: number
}

export function tabStopAfter(format: ParagraphFormat, defaultTab: number, position: number): FoundTabStop {
  const stop = nextTabStop(format, position, defaultTab)
  return {
    explicit: format.tabStops?.includes(stop) ?? false,
    alignment: stop.alignment,
    leader: stop.leader ?? 'none',
    position: stop.positionPt,
  }
}

const hasLeader = ({ leader }: TabStop): boolean => leader !== undefined && leader !== 'none'
const twentieths = (points: number): number => Math.round(points * 20)

/** Where the label of a justified paragraph like "1.⇥Text" ends, if this is one. */
export function hangingTabIndex(format: ParagraphFormat, text: string): number | undefined {
  const [stop, ...others] = format.tabStops ?? []
  const index = text.indexOf('\t')
  const hangs =
    format.alignment === 'justify' && !format.rightToLeft && (format.firstLineIndentPt ?? 0) < 0 && others.length === 0
  const isAtIndent =
    stop !== undefined &&
    ['left', 'start'].includes(stop.alignment) &&
    !hasLeader(stop) &&
    stop.positionPt === (format.leftIndentPt ?? 0)
  const isLabel = index > 0 && !text.includes('\t', index + 1) && !/[\r\n\ufffc]/.test(text)
  return hangs && isAtIndent && isLabel && text.slice(index + 1).trim() ? index : undefined
}

/** What a line of a header or footer is made of. */
export interface RunningRun {
  readonly kind: 'text' | 'tab' | 'field' | 'object'
  readonly text?: string
  readonly hidden?: boolean
  readonly positional?: boolean
}

export interface RunningParagraph {
  readonly format?: ParagraphFormat
  readonly textFormat?: { readonly hidden?: boolean }
  readonly runs: readonly RunningRun[]
  readonly tabStops?: readonly TabStop[]
  readonly table?: unknown
  readonly markup?: readonly unknown[]
  readonly deletedBefore?: readonly unknown[]
  readonly deletedAfter?: readonly unknown[]
}

export interface LeadingTabSplit {
  readonly blankLineCount: number
  /** The first run that stands on the line of the text. */
  readonly firstRunOnLastLine: number
}

const UNALIGNED = new Set(['bar', 'decimal', 'num'])

/** Tabs before a text use up the stops of a line and go on with the next one. */
export function leadingTabLineSplit(record: RunningParagraph, width: number | undefined): LeadingTabSplit | undefined {
  const { format, textFormat, runs } = record
  if (!width || width <= 0 || !format || !textFormat || textFormat.hidden || record.table) return undefined
  if (format.leftIndentPt || format.rightIndentPt || format.firstLineIndentPt) return undefined
  if (record.markup?.length || record.deletedBefore?.length || record.deletedAfter?.length) return undefined

  const stops = (record.tabStops ?? format.tabStops ?? []).filter(({ alignment }) => alignment !== 'clear')
  const positions = stops.map(({ positionPt }) => positionPt)
  const last = stops.find(({ positionPt }) => positionPt === Math.max(...positions))
  const fillsLine =
    last !== undefined &&
    twentieths(last.positionPt) === twentieths(width) &&
    ['right', 'end'].includes(last.alignment) &&
    new Set(positions).size === stops.length &&
    stops.every((stop) => stop.positionPt > 0 && !UNALIGNED.has(stop.alignment) && !hasLeader(stop))
  if (!fillsLine) return undefined

  const text = runs.findIndex(({ kind, positional }) => kind !== 'tab' || positional)
  const isPlain = ({ kind, text: content = '', hidden }: RunningRun) =>
    !hidden && (kind === 'field' || (kind === 'text' && !/[\r\n\t\u2028\u2029]/.test(content)))
  if (text <= stops.length || !runs.slice(text).every(isPlain)) return undefined
  const blankLineCount = Math.floor((text - 1) / stops.length)
  return { blankLineCount, firstRunOnLastLine: blankLineCount * stops.length }
}
