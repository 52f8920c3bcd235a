/*
 * Types the first letter of a word as one step, holds the whole word back, and then undoes.
 * `beforeChange` is to write the waiting word before the undo, and one undo must still leave the
 * text empty.
 */
import { expect, onTestFinished, test } from 'vitest'
import { effectScope } from 'vue'
import { useDrawingBinding } from './drawing-binding'
import { textAt, useDrawingTexts } from './typed-texts'

const nothing = () => undefined

test('one undo takes back a word whose end is written only then', async () => {
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  let waiting = ''
  const drawing = scope.run(() =>
    useDrawingBinding({
      isReadOnly: () => false,
      kernelModuleUrl: nothing,
      collaborationState: nothing,
      actorId: nothing,
      describeFailure: String,
      beforeChange: () => write(),
      onLoaded: nothing,
      onChange: nothing,
      onError: nothing,
      onProgress: nothing,
    }),
  )!
  const texts = scope.run(() => useDrawingTexts(drawing, nothing))!
  await drawing.open(undefined)
  const pageId = drawing.pages.value[0]!.id
  const box = { x: 0, y: 0, width: 100, height: 50, zIndex: 0 }
  const element = { ...box, id: 'shape-1', sourceShapeId: 1, kind: 'shape', shapeType: 'rect' } as const
  drawing.run([{ type: 'element.add', pageId, element }])
  expect(drawing.message.value).toBe('')
  const shape = () => drawing.pages.value[0]!.elements[0]!
  // The default is read on entry, before `waiting` is emptied, so a nested call through
  // `beforeChange` finds nothing to write. Without text it ends before `shape()` is read, which
  // matters while there is no shape.
  function write(text = waiting) {
    waiting = ''
    if (text) texts.write({ pageId, elementId: shape().id }, text)
  }
  write('P')
  waiting = 'Patience'
  drawing.undo()
  expect(textAt(shape())).toBe('')
})
