/*
 * Shares the text of the first box in a chain among all boxes of that chain, in the order of their
 * parts. The boxes are collected over all blocks first, then each text is cut box by box, and only
 * then are the blocks redrawn with their parts. Three caches keep this cheap and the results
 * stable: the boxes by block, the parts by first box, and the redrawn block by the texts it shows.
 */
import { mapInlineNodes, walkInlineNodes, type WordBlock, type WordDrawingElement } from '@/word/model'
import type { FlowContext } from '../blocks/paragraph-lines'
import { currentFontEpoch } from '../measure/measurement-state'
import { textMarginsOf } from '../rules/text-room'
import { stackBlocks } from '../tables/row-heights'
import { splitParagraph } from '../tables/split-table'
import { widthOfText } from './grown-boxes'

type Text = readonly WordBlock[]

/** Those of a block that share their text with others: nearly none does, and all are asked each time. */
const boxesIn = new WeakMap<WordBlock, readonly WordDrawingElement[]>()

function linkedBoxes(block: WordBlock): readonly WordDrawingElement[] {
  let found = boxesIn.get(block)
  if (!found) {
    const boxes: WordDrawingElement[] = []
    walkInlineNodes([block], (node) => {
      // Copies have texts of their own.
      if (node.type === 'inlineDrawing') boxes.push(...node.elements.filter((one) => one.textChain && one.sourcePath))
    })
    boxesIn.set(block, (found = boxes))
  }
  return found
}

/** Parts of a text by its first box, until one of the boxes changes. */
const shared = new WeakMap<WordDrawingElement, { readonly key: readonly unknown[]; readonly texts: readonly Text[] }>()
/**
 * A block is drawn anew only when one of its texts is another object, which the cache of parts
 * prevents while no box, style, view or font changes.
 */
const drawn = new WeakMap<WordBlock, { readonly texts: readonly (Text | undefined)[]; readonly block: WordBlock }>()

const isSame = (some: readonly unknown[], others: readonly unknown[]) =>
  some.length === others.length && some.every((one, index) => one === others[index])

/** Blocks whose linked text boxes each hold their part of the text. Others stay the same objects. */
export function withLinkedTexts(blocks: readonly WordBlock[], context: FlowContext): readonly WordBlock[] {
  const boxes = blocks.flatMap(linkedBoxes)
  const texts = new Map<string, Text>()
  for (const first of boxes) {
    // Only a first box with a text of its own starts a chain, and one without followers keeps its
    // text as it is.
    if (first.textChain!.part > 0 || !first.textBlocks) continue
    const others = boxes.filter(({ textChain }) => textChain!.part > 0 && textChain!.name === first.textChain!.name)
    if (others.length === 0) continue
    const all = [first, ...others.toSorted((a, b) => a.textChain!.part - b.textChain!.part)]
    for (const [index, text] of partsOf(all, context).entries()) texts.set(all[index]!.id, text)
  }
  if (texts.size === 0) return blocks
  return blocks.map((block) => {
    const own = linkedBoxes(block).map(({ id }) => texts.get(id))
    // An empty part is not undefined: a box that gets nothing still has to be drawn without text.
    if (own.every((text) => text === undefined)) return block
    const known = drawn.get(block)
    if (known && isSame(known.texts, own)) return known.block
    const withText = (one: WordDrawingElement) => (texts.has(one.id) ? { ...one, textBlocks: texts.get(one.id)! } : one)
    const [shown] = mapInlineNodes([block], (node) =>
      node.type === 'inlineDrawing' ? { ...node, elements: node.elements.map(withText) } : node,
    )
    drawn.set(block, { texts: own, block: shown! })
    return shown!
  })
}

function partsOf(boxes: readonly WordDrawingElement[], context: FlowContext): readonly Text[] {
  // The boxes are compared as objects, so an edited or resized one anywhere in the chain cuts the
  // whole text anew.
  const key = [context.styles, context.view, currentFontEpoch(), ...boxes]
  const known = shared.get(boxes[0]!)
  if (known && isSame(known.key, key)) return known.texts
  let rest: Text = boxes[0]!.textBlocks!
  const texts = boxes.map((box, index) => {
    // The last box takes all that is left, even if it is too much for it, so that no text is lost.
    const [here, next] = index < boxes.length - 1 ? cutFor(box, rest, context) : [rest, []]
    rest = next
    return here
  })
  shared.set(boxes[0]!, { key, texts })
  return texts
}

/** What a box has room for, and what goes on in the next one. */
function cutFor(box: WordDrawingElement, text: Text, context: FlowContext): readonly [Text, Text] {
  const { top, bottom } = textMarginsOf(box)
  const [width, room] = [widthOfText(box, context), box.height - top - bottom]
  const placed = stackBlocks(text, width, context)
  // With 50 pixels of room and lines of 20, the bottoms are 20, 40 and 60: the third block is the
  // first that doesn't fit.
  const at = placed.findIndex((one) => one.bottom > room)
  if (at < 0) return [text, []]
  const block = text[at]!
  // Only paragraphs are split. A table, or a paragraph that yields no parts, goes on in the next
  // box as a whole.
  const parts = block.type === 'paragraph' ? splitParagraph(block, room - placed[at]!.top, width, context) : undefined
  return [
    [...text.slice(0, at), ...(parts ? [parts[0]] : [])],
    [...(parts ? [parts[1]] : [block]), ...text.slice(at + 1)],
  ]
}
