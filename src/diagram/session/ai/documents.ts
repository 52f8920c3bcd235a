/*
 * Prepares a VSDX drawing with sample commands for the writes of connected applications, and
 * describes the resulting drawing. The examples first write pages, shapes, a group, a field, a
 * link and a comment, because the returned commands refer to the ids these get. The description
 * reads the pages back without ids and other fields that are no part of the comparison of content.
 * Both go to everyWrite together with the format's provider.
 */
import type { AiCommandInput } from '@/core/ai'
import {
  type Application,
  everyWrite,
  type Example,
  picturePath,
  withoutFields,
} from '../../../../tools/documents/connected-application'
import { createVsdxFormatProvider } from '../format'

/** A page with one of everything, and an example of each change. */
async function examples({ write }: Application): Promise<readonly Example[]> {
  // The second page is the target for moved elements and for a link within the drawing.
  const { createdIds: pages } = await write({ type: 'page.add', name: 'Own' }, { type: 'page.add', name: 'Other' })
  // Created pages come back as text such as "page-7", while commands take the number 7.
  const [pageId, targetPageId] = (pages as readonly string[]).map((id) => Number(id.replace('page-', '')))
  const at = (type: string, fields: object = {}): AiCommandInput => ({ type, pageId, ...fields })
  // The boxes share a top and a size and differ in x, so they stand in a row without touching.
  const box = (x: number, text: string) => at('shape.insert', { x, y: 100, width: 96, height: 48, text })
  const { createdIds } = await write(
    box(100, 'One'),
    box(300, 'Two'),
    box(520, 'Three'),
    at('line.insert', { start: { x: 10, y: 10 }, end: { x: 90, y: 90 } }),
  )
  // Relies on ids coming back in the order of the commands; the line's id, the fourth, isn't
  // needed.
  const [elementId, second, third] = createdIds as readonly string[]
  const one = (type: string, fields: object = {}) => at(type, { elementId, ...fields })
  const many = (type: string, fields: object = {}, elementIds = [elementId]) => at(type, { elementIds, ...fields })
  // Gives later examples something to work on: a group to ungroup, and a field to change from 3 to
  // 5 or to remove.
  await write(
    many('elements.group', {}, [second, third]),
    one('shape-data.set', { field: { name: 'Cost', label: 'Cost', type: 'number', value: 3 } }),
    one('hyperlink.set', { address: 'https://example.org' }),
  )
  // Updating a comment needs the id of one that exists.
  const { createdIds: comments } = await write(one('comment.add', { text: 'Which?' }))
  const commentId: string = comments[0]
  const pair = [elementId, second]
  // An entry is one command or a list of them. The boxes start with equal tops, so the move down
  // by 30 before elements.align leaves a difference to level.
  return [
    at('shape.insert', {
      x: 10,
      y: 300,
      width: 96,
      height: 48,
      shapeType: 'ellipse',
      name: 'Disc',
      altText: 'A disc',
      style: { fill: '#FF0000', stroke: '#00FF00', strokeWidth: 3, dashPattern: 'dash', textAlignment: 'left' },
    }),
    at('text-box.insert', { x: 10, y: 300, width: 96, height: 48, text: 'Words', style: { fill: 'none' } }),
    at('image.insertFromPath', { x: 10, y: 300, width: 96, height: 48, path: picturePath() }),
    at('line.insert', { start: { x: 0, y: 0 }, end: { x: 50, y: 0 }, style: { endArrow: '4' } }),
    at('connector.connect', { from: { elementId }, to: { elementId: second }, text: 'then', endArrow: '5' }),
    one('element.update', { changes: { text: 'New', fill: '#00FF00', x: 40 } }),
    one('element.update', {
      changes: { shadow: { angle: 45, distancePx: 4, blurPx: 2, color: '#333333', opacity: 0.5 } },
    }),
    one('element.update', { changes: { textRuns: [{ text: 'New', format: { bold: true } }, { text: ' words' }] } }),
    one('element.update', { changes: { text: null, textFormat: { strikethrough: true } } }),
    many('elements.duplicate'),
    many('elements.group', {}, pair),
    many('elements.ungroup', {}, [second, third]),
    many('elements.move-to-page', { targetPageId }),
    many('elements.move', { dx: 5, dy: 6 }),
    [many('elements.move', { dx: 0, dy: 30 }), many('elements.align', { alignment: 'top' }, pair)],
    many('elements.space', { axis: 'horizontal', spacing: 20 }, pair),
    many('elements.arrange', { mode: 'bringToFront' }),
    many('elements.rotate', { degrees: 30 }),
    many('elements.flip', { axis: 'horizontal' }),
    at('layout.apply', { kind: 'ring' }),
    one('shape-data.set', { field: { name: 'Cost', label: 'Cost', type: 'number', value: 5 } }),
    one('shape-data.remove', { fieldName: 'Cost' }),
    one('hyperlink.set', { targetPageId }),
    one('comment.add', { text: 'Why?' }),
    one('comment.update', { commentId, text: 'Who?' }),
    { type: 'page.add', name: 'Third' },
    at('page.update', { changes: { name: 'Renamed' } }),
    at('page.move', { index: 0 }),
  ]
}

async function describe({ read }: Application): Promise<unknown> {
  const { pages } = await read({ type: 'pages.get' })
  const seen: unknown[] = []
  for (const { pageId, name } of pages) {
    // Pages are read one after another, which keeps the result in the order of pages.get.
    const { elements } = await read({
      type: 'elements.get',
      pageId,
      include: ['text', 'style', 'shapeData', 'hyperlink'],
    })
    // The pattern covers id, names that end in Id or Ids such as fromShapeId, and three more
    // names. A page is told by its name, not its id.
    seen.push({ name, elements: withoutFields(elements, /^id$|Ids?$|^zIndex$|^revision$|^routeMode$/) })
  }
  return seen
}

/**
 * The excepted command has no example above.
 */
export const documents = everyWrite({
  extensions: ['vsdx'],
  kernels: ['vsdx-kernel'],
  plugin: createVsdxFormatProvider,
  examples,
  describe,
  except: ['content.transfer.insert'],
})
