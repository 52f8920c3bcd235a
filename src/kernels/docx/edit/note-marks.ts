import { walkInlineNodes, type WordBlock, type WordNote } from '@/word/model'

/** A place in the text that refers to a footnote or endnote. */
export interface NoteMark {
  readonly id: string
  readonly noteId: string
}

const NONE: readonly NoteMark[] = []
const known = new WeakMap<WordBlock, readonly NoteMark[]>()

function marksOf(block: WordBlock): readonly NoteMark[] {
  let marks = known.get(block)
  if (!marks) {
    const found: NoteMark[] = []
    walkInlineNodes([block], (node) => {
      if (node.type === 'footnoteReference') found.push({ id: node.id, noteId: node.footnoteId })
      else if (node.type === 'endnoteReference') found.push({ id: node.id, noteId: node.endnoteId })
    })
    known.set(block, (marks = found.length > 0 ? found : NONE))
  }
  return marks
}

export const noteMarks = (blocks: readonly WordBlock[]): readonly NoteMark[] => blocks.flatMap(marksOf)

/** The notes in the order of their marks; the same list when they stand so already. */
export function inOrderOfMarks(notes: readonly WordNote[], marks: readonly NoteMark[]): readonly WordNote[] {
  const places = new Map(marks.map(({ noteId }, place) => [noteId, place]))
  const placeOf = ({ id }: WordNote) => places.get(id) ?? Infinity
  const isSorted = notes.every((note, index) => index === 0 || placeOf(notes[index - 1]!) <= placeOf(note))
  return isSorted ? notes : notes.toSorted((one, other) => (placeOf(one) < placeOf(other) ? -1 : 1))
}
