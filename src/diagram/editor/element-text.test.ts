/*
 * Checks how runs of differently formatted letters survive edits, and how members of groups are
 * found and changed. The first test goes through a real session and a saved file, so each change
 * starts from the shape that the change before it left in the session. The others call the
 * functions on plain objects, cast where these lack fields that the types ask for.
 */
import { expect, test } from 'vitest'
import { changesWithin, type VsdxElement, type VsdxShape } from '../model'
import { createVsdx, exportVsdxSession, openVsdxEditing } from '../session'
import { memberOf, onlyMemberWithText, textChanges, withLetterFormat } from './element-text'

test('some letters of a text look different, also after more typing and in the saved file', async () => {
  const { session } = await openVsdxEditing(await createVsdx())
  const pageId = session.peekPages()[0]!.id
  // Reads the shape anew on each call, because a transaction's result is looked up in the session
  // and not in the object that was added.
  const shown = (one = session) => one.peekPages()[0]!.elements[0] as VsdxShape
  const change = (changes: object) =>
    session.transact([{ type: 'element.update', pageId, elementId: 'a', changes }], { source: 'user' })
  const element: VsdxShape = {
    id: 'a',
    sourceShapeId: -1,
    kind: 'shape',
    shapeType: 'rect',
    x: 10,
    y: 10,
    width: 100,
    height: 50,
    zIndex: 0,
    text: 'One two\nthree',
    textFormat: { bold: true, fontSizePt: 12 },
  }
  session.transact([{ type: 'element.add', pageId, element }], { source: 'user' })
  // Letters 4 to 7 are "two". The shape has no runs yet, so its bold text format is the start for
  // all three pieces, and the undefined field takes bold away from the middle one.
  change({ textRuns: withLetterFormat(shown(), 4, 7, { bold: undefined, color: '#ff0000' }) })
  // The added "s" stands right behind the red letters and is expected to join their run.
  change(textChanges(shown(), 'One twos\nthree'))
  const looks = (shape: VsdxShape) =>
    shape.textRuns?.map(({ text, format }) => [text, format?.bold === true, format?.color?.toLowerCase() === '#ff0000'])
  const expected = [
    ['One ', true, false],
    ['twos', false, true],
    ['\nthree', true, false],
  ]
  expect(looks(shown())).toEqual(expected)
  const again = await openVsdxEditing((await exportVsdxSession(session)).data)
  expect(shown(again.session).text).toBe('One twos\nthree')
  expect(looks(shown(again.session))).toEqual(expected)
})

test('a member’s text changes within its group, wherever that is turned to', () => {
  const box = { x: 0, y: 0, width: 100, height: 50, zIndex: 0, kind: 'shape', shapeType: 'rect' } as const
  const shape = (number: number, more = {}) => ({ ...box, id: `shape-${number}`, sourceShapeId: number, ...more })
  const other = shape(4)
  const inner = shape(2, { children: [shape(3, { text: 'Old' })] })
  const group = shape(1, { rotation: 180, children: [inner, other] }) as VsdxElement
  const { member, around } = memberOf(group, 'shape-3')!
  expect(member).toMatchObject({ text: 'Old' })
  // Half a turn about the centre (50, 25) moves the origin to (100, 50). Rounding and dropping
  // signs leave numbers that compare exactly, without tiny remains of the sine or a negative zero.
  expect(around.map(Math.round).map(Math.abs)).toEqual([1, 0, 0, 1, 100, 50])
  expect(onlyMemberWithText(group)).toBe(member)
  expect(onlyMemberWithText({ ...group, text: 'Own' } as VsdxElement)).toBeUndefined()
  expect(onlyMemberWithText(shape(1, { children: [shape(2, { text: 'a' }), shape(3, { text: 'b' })] }))).toBeUndefined()
  // Each device has two texts, its own and its child's, so five members in all have words. The
  // name wins as the one direct member that has words but no children.
  const device = (number: number) => shape(number, { text: 'Shelf', children: [shape(number + 1, { text: '1' })] })
  const name = shape(9, { text: 'Rack' })
  expect(onlyMemberWithText(shape(1, { children: [device(2), device(4), name] }))).toBe(name)
  const { children } = changesWithin(group, 'shape-3', { text: 'New' }) as { children: VsdxElement[] }
  expect(children).toMatchObject([{ id: 'shape-2', children: [{ text: 'New' }] }, {}])
  // The sibling beside the changed branch stays the very same object.
  expect(children[1]).toBe(other)
})

test.each([
  ['Page 2 of', ['Page ', '2*', ' of']],
  ['Pages 2', ['Pages ', '2*']],
  ['Page 2b', ['Page ', '2*', 'b']],
  ['Page 7', ['Page 7']],
  ['Archive 2032', ['Archive 2032']],
])('typed as "%s", a text keeps its page number as long as that stands there', (text, expected) => {
  const textRuns = [{ text: 'Page ' }, { text: '2', pageField: 'number' }]
  const footer = { id: 'a', kind: 'shape', text: 'Page 2', textRuns } as unknown as VsdxElement
  const runs = textChanges(footer, text).textRuns!
  // A star marks the runs that are still page fields. In "Page 2b" the typed letter becomes a
  // plain run of its own, while "Page 7" has lost the field and is one run.
  expect(runs.map((run) => run.text + (run.pageField ? '*' : ''))).toEqual(expected)
})
