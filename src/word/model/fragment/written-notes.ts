import type { WordBlock } from '../records/block'
import type { InlineNode } from '../records/inline'
import { mapInlineNodes } from '../text/map-nodes'
import { createParagraph } from '../text/text'
import type { ClipboardFragment } from './fragment'

/** Raised digits, which plain texts have, too. */
const raised = (number: number) => String(number).replaceAll(/\d/g, (digit) => '⁰¹²³⁴⁵⁶⁷⁸⁹'[Number(digit)]!)

/** A fragment for programs that have no notes: numbers stand in their places, and what they say below the text. */
export function withWrittenNotes<Fragment extends ClipboardFragment>(fragment: Fragment): Fragment {
  const { blocks, footnotes = [], endnotes = [] } = fragment
  const said = new Map([...footnotes, ...endnotes].map((note) => [note.id, note]))
  if (said.size === 0) return fragment
  const below: WordBlock[] = []
  const written = mapInlineNodes(blocks, (node): InlineNode => {
    const id = node.type === 'footnoteReference' ? node.footnoteId : node.type === 'endnoteReference' && node.endnoteId
    const note = id ? said.get(id) : undefined
    if (!note) return node
    const mark = note.customMark ?? raised(below.length + 1)
    below.push(createParagraph(`${node.id}-note`, `${mark} ${note.text.trim()}`))
    return { id: node.id, type: 'text', text: mark, format: {} }
  })
  // A table goes as a table.
  const isText = blocks.some(({ type }) => type === 'paragraph')
  return { ...fragment, blocks: isText ? [...written, ...below] : written }
}
