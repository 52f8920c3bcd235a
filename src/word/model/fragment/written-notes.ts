import { writtenScript } from '@/text/equations'
import { withWrittenSymbols } from '../looks/symbol-glyph'
import { resolveRunTextFormat } from '../looks/style-cascade'
import type { WordBlock } from '../records/block'
import type { InlineNode } from '../records/inline'
import { mapInlineNodes } from '../text/map-nodes'
import { createParagraph } from '../text/text'
import type { ClipboardFragment } from './fragment'

/** Signs of symbol fonts in characters that most fonts have. */
export const withCommonSigns = (blocks: readonly WordBlock[]): readonly WordBlock[] =>
  mapInlineNodes(blocks, (node) => (node.type === 'text' ? withWrittenSymbols(node) : node))

/** For cells and shapes of other editors, which get no raised letters: 10² would be 102 there. */
export const withWrittenScripts = (blocks: readonly WordBlock[]): readonly WordBlock[] =>
  mapInlineNodes(blocks, (given) => {
    if (given.type !== 'text') return given
    const node = withWrittenSymbols(given)
    const { superscript, subscript } = node.format
    const text = writtenScript(node.text, superscript ? 'superscript' : subscript ? 'subscript' : undefined)
    return text === node.text ? node : { ...node, text }
  })

/** Links look like links wherever they go. */
const LINK_STYLES: ReadonlySet<string | undefined> = new Set(['Hyperlink', 'FollowedHyperlink'])

/** A fragment for programs that lack its styles: words say themselves what those for letters made of them. */
export function withLettersOfStyles<Fragment extends ClipboardFragment>(fragment: Fragment): Fragment {
  const { blocks, styles = [] } = fragment
  const styled = mapInlineNodes(blocks, (node) => {
    if (node.type !== 'text' || !node.format.characterStyleId) return node
    if (LINK_STYLES.has(node.format.characterStyleId)) return node
    return { ...node, format: resolveRunTextFormat(styles, node.format) }
  })
  return styled === blocks ? fragment : { ...fragment, blocks: styled }
}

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
    const mark = note.customMark ?? writtenScript(`${below.length + 1}`, 'superscript')
    below.push(createParagraph(`${node.id}-note`, `${mark} ${note.text.trim()}`))
    return { id: node.id, type: 'text', text: mark, format: {} }
  })
  // A table goes as a table.
  const isText = blocks.some(({ type }) => type === 'paragraph')
  return { ...fragment, blocks: isText ? [...written, ...below] : written }
}
