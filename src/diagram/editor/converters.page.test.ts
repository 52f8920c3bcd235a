/*
 * Checks that a stencil with its end cut off still converts to a drawing and reports the loss
 * once, while the whole stencil keeps its three shapes and reports nothing. The helper converts
 * the bytes, then opens the result as a drawing to count its elements.
 */
import { expect, test } from 'vitest'
import { createVssx, openVsdxEditing } from '../session'
import { VSDX_ARTIFACT_CONVERTERS } from './converters'

test('a stencil that was cut off becomes a drawing of the shapes that are left, and says so', async () => {
  const shapes = ['a', 'b', 'c'].map((id) => ({ id, label: id, shapeType: 'rect' as const, width: 96, height: 48 }))
  const whole = await createVssx({ id: 'our', label: 'Our', shapes })
  const stencils = VSDX_ARTIFACT_CONVERTERS.find(({ manifest }) => manifest.source.format === 'vssx')!
  const drawingOf = async (bytes: Uint8Array<ArrayBuffer>) => {
    const losses: string[] = []
    const blob = new Blob([bytes])
    const drawing = await stencils.convert({ kind: 'bytes', blob }, { onLoss: (what) => losses.push(what) })
    const { session } = await openVsdxEditing(drawing)
    const count = session.peekPages()[0]!.elements.length
    session.dispose()
    return { count, losses }
  }
  // The whole stencil goes first, to show that the loss below comes from the cut alone.
  expect(await drawingOf(whole)).toEqual({ count: 3, losses: [] })
  // The list of entries stands at the end.
  const cut = await drawingOf(whole.slice(0, -200))
  expect(cut.count).toBeGreaterThan(0)
  expect(cut.losses).toEqual(['Damaged parts of the file were left out'])
})
