/*
 * Measures text in a page to see that fonts added under common names don't change the interface's
 * own font.
 */
import { afterEach, expect, test } from 'vitest'
import './theme.css'

const brought: FontFace[] = []
afterEach(() => {
  for (const face of brought.splice(0)) document.fonts.delete(face)
  document.body.replaceChildren()
})

function widthOf(font: string): number {
  const text = document.createElement('span')
  text.textContent = 'Handgloves'
  text.style.fontFamily = font
  document.body.append(text)
  return text.getBoundingClientRect().width
}

test('fonts that documents bring under the names of common ones leave the interface as it is', async () => {
  const own = widthOf('var(--qrn-kit-ui-font)')
  for (const name of ['Segoe UI', 'Roboto', 'Ubuntu', 'Liberation Sans']) {
    const face = new FontFace(name, "local('DejaVu Serif'), local('Liberation Mono')")
    document.fonts.add(face)
    // Listed before it loads, so that a face that fails to load is removed, too.
    brought.push(face)
    await face.load()
  }
  // Proves that an added face does take effect; without this the next check could pass for
  // nothing.
  expect(widthOf('Liberation Sans')).not.toBe(own)
  expect(widthOf('var(--qrn-kit-ui-font)')).toBe(own)
})
