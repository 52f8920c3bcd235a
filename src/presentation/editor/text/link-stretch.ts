import { isLinked, type PptxParagraph, type PptxRun } from '../../model'
import type { TextRange } from './text-dom'
import type { Stretch } from './text-editing'

/** A link in a text, which may consist of several runs. */
export interface LinkStretch extends Stretch {
  readonly run: PptxRun
}

const leadsWith = (one: PptxRun, other: PptxRun) =>
  one.hyperlink === other.hyperlink && one.hyperlinkAction === other.hyperlinkAction

/** All of the link that the caret or the selected letters are in. `paragraph` is the one where the selection begins. */
export function linkStretchAt(paragraph: PptxParagraph | undefined, { from, to }: TextRange): LinkStretch | undefined {
  if (!paragraph || from.paragraph !== to.paragraph) return undefined
  let links: LinkStretch[] = []
  let at = 0
  for (const run of paragraph.runs) {
    const end = at + run.text.length
    const before = links.at(-1)
    if (before?.endOffset === at && isLinked(run) && leadsWith(before.run, run)) {
      links = [...links.slice(0, -1), { ...before, endOffset: end }]
    } else if (isLinked(run)) {
      links.push({ paragraphIndex: from.paragraph, startOffset: at, endOffset: end, run })
    }
    at = end
  }
  return links.find(({ startOffset, endOffset }) => startOffset <= from.offset && to.offset <= endOffset)
}
