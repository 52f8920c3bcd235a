/*
 * Turns a layout's content place into an empty picture place, clicks it on the slide and checks
 * that the chosen image fills it. A replaced click on the file input plays the part of the person
 * who chooses the file.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { openDeck } from '../editor.fixture'

test('a click on an empty place for a picture asks for one, which fills it', async () => {
  const deck = Deck.create().saved()
  const { id: layoutId, placeholders } = deck.model.layouts!.find(({ type }) => type === 'obj')!
  const places = placeholders!.map((place) =>
    place.phType === 'obj' ? { ...place, phType: 'pic' as const, prompt: 'Our ferry' } : place,
  )
  deck.run(
    { type: 'updateSlideLayout', layoutId, placeholders: places },
    { type: 'applyDeckLayout', slideId: '256', layoutId, reconcile: true },
  )
  const stage = await openDeck(deck)
  const canvas = new OffscreenCanvas(40, 30)
  canvas.getContext('2d')!.fillRect(0, 0, 40, 30)
  const photo = await canvas.convertToBlob()
  // Files can only be given to an input as a FileList, which DataTransfer builds. Setting them
  // from a script fires no event, hence the change sent by hand.
  const choose = vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    const chosen = new DataTransfer()
    chosen.items.add(new File([photo], 'ferry.png', { type: 'image/png' }))
    this.files = chosen.files
    this.dispatchEvent(new Event('change'))
  })
  const waiting = () => stage.element().querySelector('[data-prompt="Our ferry"]')
  await page.elementLocator(waiting()!).click({ force: true })
  await expect.poll(() => stage.element().querySelectorAll('.qrn-kit-pptx-stage__sheet img').length).toBe(1)
  expect(choose).toHaveBeenCalledOnce()
  expect(waiting()).toBeNull()
})
