import { replaceRunsText } from '@/ui/canvas'
import type { VsdxElement, VsdxElementChanges, VsdxTextRun } from '../model'

/** The text that people can type over; pictures have none. */
export const textOf = (element: VsdxElement): string => (element.kind === 'image' ? '' : (element.text ?? ''))

/** What gives an element another text. Letters that stay keep their formats, new ones take those around them. */
export function textChanges(element: VsdxElement, text: string): VsdxElementChanges {
  const runs = element.kind === 'image' ? undefined : element.textRuns
  return { text, ...(runs?.length && { textRuns: replaceRunsText(runs, text) as VsdxTextRun[] }) }
}
