/*
 * Checks where a pasted picture lands when the same picture may already stand there.
 * besideOriginals compares type, size and position, not ids, and moves the copy by a fixed step on
 * both axes until its place is free.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, mapInlineNodes, type ObjectPlacement } from '@/word/model'
import { besideOriginals } from './pasted-objects'

const position = (offsetPx: number, relativeTo = 'column') => ({ relativeTo, offsetPx })
/**
 * The same offset serves both axes, and what is in more comes last, so it can replace the wrap or
 * the positions.
 */
const picture = (id: string, at: number, more: ObjectPlacement = {}) =>
  ({
    id,
    type: 'inlinePicture',
    wrap: 'square',
    horizontalPosition: position(at),
    verticalPosition: position(at),
    ...more,
  }) as const

const holding = (id: string, ...children: ReturnType<typeof picture>[]) => ({ ...createParagraph(id), children })

// Columns are the name, extra placement, offsets already taken and the offset expected. With 30
// and 46 taken, the copy goes two steps of 16 on, to 62. An inline picture has no place beside the
// text and stays at 30.
test.each<[string, ObjectPlacement, number[], number]>([
  ['where it was', {}, [], 30],
  ['beside the original', {}, [30], 46],
  ['beside earlier copies', {}, [30, 46], 62],
  ['in its line', { wrap: 'inline' }, [30], 30],
])('a pasted picture stands %s', (_name, more, there, expected) => {
  const blocks = [holding('p', ...there.map((at, index) => picture(`there-${index}`, at, more)))]
  const fragment = { version: 1, blocks: [holding('copied', picture('copy', 30, more))] } as const
  const pasted = besideOriginals({ ...createBlankDocument('News'), blocks }, fragment, { blockId: 'p', offset: 0 })
  const found: unknown[] = []
  // Used only to visit the nodes, which go back unchanged; both offsets are collected, hence the
  // pair expected below.
  mapInlineNodes(pasted.blocks, (node) => {
    if ('wrap' in node) found.push(node.horizontalPosition?.offsetPx, node.verticalPosition?.offsetPx)
    return node
  })
  expect(found).toEqual([expected, expected])
})

// The original belongs to another paragraph than the one pasted into, so it counts as taking the
// place only when its id is among those on the page.
test('a picture with a place on the page covers no original of another paragraph there, and keeps its place on others', () => {
  const onPaper = { horizontalPosition: position(30, 'page'), verticalPosition: position(30, 'page') }
  const blocks = [holding('first', picture('original', 30, onPaper)), createParagraph('second')]
  const fragment = { version: 1, blocks: [holding('copied', picture('copy', 30, onPaper))] } as const
  const at = { blockId: 'second', offset: 0 }
  const pastedBeside = (...onPage: string[]) => {
    const pasted = besideOriginals({ ...createBlankDocument('News'), blocks }, fragment, at, new Set(onPage))
    return (pasted.blocks[0] as ReturnType<typeof holding>).children[0]!.verticalPosition
  }
  expect([pastedBeside('original'), pastedBeside()]).toEqual([position(46, 'page'), position(30, 'page')])
})
