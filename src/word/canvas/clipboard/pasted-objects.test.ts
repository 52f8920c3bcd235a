import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, mapInlineNodes, type ObjectPlacement } from '@/word/model'
import { besideOriginals } from './pasted-objects'

const position = (offsetPx: number) => ({ relativeTo: 'column', offsetPx })
const picture = (id: string, at: number, more: ObjectPlacement = {}) =>
  ({
    id,
    type: 'inlinePicture',
    wrap: 'square',
    horizontalPosition: position(at),
    verticalPosition: position(at),
    ...more,
  }) as const

test.each<[string, ObjectPlacement, number[], number]>([
  ['where it was', {}, [], 30],
  ['beside the original', {}, [30], 46],
  ['beside earlier copies', {}, [30, 46], 62],
  ['in its line', { wrap: 'inline' }, [30], 30],
])('a pasted picture stands %s', (_name, more, there, expected) => {
  const holding = (id: string, ...children: ReturnType<typeof picture>[]) => ({ ...createParagraph(id), children })
  const blocks = [holding('p', ...there.map((at, index) => picture(`there-${index}`, at, more)))]
  const fragment = { version: 1, blocks: [holding('copied', picture('copy', 30, more))] } as const
  const pasted = besideOriginals({ ...createBlankDocument('News'), blocks }, fragment, { blockId: 'p', offset: 0 })
  const found: unknown[] = []
  mapInlineNodes(pasted.blocks, (node) => {
    if ('wrap' in node) found.push(node.horizontalPosition?.offsetPx, node.verticalPosition?.offsetPx)
    return node
  })
  expect(found).toEqual([expected, expected])
})
