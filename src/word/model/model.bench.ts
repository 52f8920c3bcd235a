/*
 * Measures walking, finding and resolving formats on a document of 100,000 paragraphs. The
 * document is built once in the outer function, so the inner ones time only their own work. Those
 * that change one paragraph show how much can be reused when nearly all blocks stay the same
 * objects.
 */
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { createBlankDocument } from './looks/default-styles'
import type { ParagraphBlock } from './records/block'
import type { WordDocument } from './records/document'
import { resolveParagraphFormats } from './looks/style-cascade'
import { createParagraph } from './text/text'
import { findInlineNode, findParagraph, paragraphsOf, walkInlineNodes } from './text/walk'

const COUNT = 100_000

/** Paragraphs in three styles, each with a run, a field and a link. */
function largeDocument(): WordDocument {
  const styleIds = ['Normal', 'Heading1', 'Quote']
  const blocks = Array.from({ length: COUNT }, (_, i): ParagraphBlock => {
    const paragraph = createParagraph(`p${i}`, `Paragraph number ${i} with some text.`)
    const link = { id: `l${i}`, type: 'hyperlink' as const, url: 'https://example.org/', children: paragraph.children }
    // The link holds the same text nodes as the paragraph itself, so their ids occur twice;
    // paragraph and link ids are unique.
    return { ...paragraph, styleId: styleIds[i % 3], children: [...paragraph.children, link] }
  })
  return { ...createBlankDocument('Large'), blocks }
}

function changeOne(document: WordDocument): WordDocument {
  const blocks = [...document.blocks]
  const at = COUNT / 2
  // Only the middle block, number 50,000, is replaced; the source document stays untouched for the
  // next run.
  blocks[at] = { ...(blocks[at] as ParagraphBlock), format: { alignment: 'center' } }
  return { ...document, blocks }
}

/**
 * Counts bold paragraphs so that each resolved format is really used.
 */
const formatsOf = (document: WordDocument) => {
  let bold = 0
  for (const paragraph of paragraphsOf(document)) {
    if (resolveParagraphFormats(document.styles, paragraph).textFormat.bold) bold++
  }
  return bold
}

export const benchmarks: Benchmarks = {
  '100,000 paragraphs': () => {
    const document = largeDocument()
    // The cold case copies the list of styles, so nothing kept under the old list's identity can
    // help.
    return {
      'walk all inline nodes': () => {
        let count = 0
        walkInlineNodes(document.blocks, () => void count++)
        return count
      },
      'find a paragraph by id': () => findParagraph(document, `p${COUNT - 1}`),
      'find a link by id': () => findInlineNode(document, `l${COUNT - 1}`),
      'find a paragraph after one change': () => findParagraph(changeOne(document), `p${COUNT - 1}`),
      'formats after one change': () => formatsOf(changeOne(document)),
      'formats, cold': () => formatsOf({ ...document, styles: [...document.styles] }),
    }
  },
}
