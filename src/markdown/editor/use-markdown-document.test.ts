/*
 * Checks with fake timers that the structure is read again during steady typing.
 */
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useMarkdownDocument } from './use-markdown-document'

test('preview and outline follow somebody who types on without a pause', async () => {
  vi.useFakeTimers()
  const scope = effectScope()
  const options = { readonly: false, parserOptions: () => ({}), onChange() {}, onError() {}, onDamage() {} }
  const { open, apply, document, structure } = scope.run(() => useMarkdownDocument(options))!
  await open('# ')
  for (const letter of 'Moisture') {
    const end = document.value.length
    apply({ type: 'replaceText', range: { start: end, end }, text: letter })
    await vi.advanceTimersByTimeAsync(100)
  }
  // Letters come at 0 to 700 ms. The first reading is due at 600, before the seventh letter; the
  // next would come at 900, after the test ends at 800.
  expect(structure.value!.structure.headings[0]?.text).toHaveLength(6)
  scope.stop()
  vi.useRealTimers()
})
