/*
 * Checks that a reference made from one small text is found again in a changed copy of it, or
 * fails with the guard that broke. Each row passes an edited text through `resolve`, which gives
 * one string for either outcome: the part path with the element path, or the shortened error
 * message. The last test covers the selector that a reference stores.
 */
import { expect, it, test } from 'vitest'
import { createXmlElementSourceRef, resolveXmlElementSourceRef } from './reference'
import type { XmlSelector } from './selector'

const text = '<doc><p id="1">a</p><p id="2">b</p><box/></doc>'
const second: XmlSelector = { name: 'p', attributes: { id: '2' } }

function resolve(changed: string, selector = second, options = {}): string {
  const ref = createXmlElementSourceRef('/word/document.xml', text, selector)
  try {
    const found = resolveXmlElementSourceRef(changed, ref, options)
    return `${found.partPath} [${found.elementPath.join()}]`
  } catch (error) {
    // Cuts from the first colon and blank on, so the selector's JSON after "found 0" is not
    // compared.
    return (error as Error).message.replace(/: .*/, '')
  }
}

const loose = { verifyFingerprint: false }
const fallback = { ...loose, allowPathFallback: true }
const byPath: XmlSelector = { name: 'p', elementPath: [1] }

// An inserted `<new/>` moves the element from [1] to [2], so the path guard fails although the
// selector still finds it. The path fallback needs the recorded name too: with `<q/>` at [1] the
// selector's own error comes through.
test.each([
  [text, second, {}, 'word/document.xml [1]'],
  [text.replace('>a<', '>changed<'), second, {}, 'word/document.xml [1]'],
  [text.replace('>b<', '>c<'), second, {}, 'XML source reference fingerprint no longer matches'],
  [text.replace('"2"', '"2" new=""'), second, loose, 'word/document.xml [1]'],
  [text.replace('"2"', '"2" new=""'), second, {}, 'XML source reference fingerprint no longer matches'],
  [text.replace('<doc>', '<doc><new/>'), second, {}, 'XML source reference element path no longer matches'],
  [text.replace(/doc>/g, 'other>'), second, {}, 'XML source reference ancestor path no longer matches'],
  [text.replace('"2"', '"3"'), second, loose, 'XML selector must resolve exactly once, found 0'],
  [text.replace('"2"', '"3"'), second, fallback, 'word/document.xml [1]'],
  [text.replace('<p id="2"', '<q/><p id="4"'), second, fallback, 'XML selector must resolve exactly once, found 0'],
  [
    text.replace('<doc>', '<doc xmlns="urn:d">'),
    byPath,
    loose,
    'XML source reference resolved to a different expanded name',
  ],
])('%s', (changed, selector, options, expected) => {
  expect(resolve(changed, selector, options)).toBe(expected)
})

it('keeps a selector of its own', () => {
  const selector = { name: 'p', elementPath: [0] }
  const ref = createXmlElementSourceRef('a.xml', text, selector)
  selector.elementPath[0] = 1
  expect(ref.selector.elementPath).toEqual([0])
})
