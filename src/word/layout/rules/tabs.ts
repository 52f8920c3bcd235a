/*
 * Turns the next tab stop after a position into a plain record with its defaults filled in.
 */
import { nextTabStop, type ParagraphFormat } from '@/word/model'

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
  // Compared by identity: a stop counts as explicit only when it is the very object from the
  // paragraph's list.
  return {
    explicit: format.tabStops?.includes(stop) ?? false,
    alignment: stop.alignment,
    leader: stop.leader ?? 'none',
    position: stop.positionPt,
  }
}
