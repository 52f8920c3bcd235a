/*
 * Resolves many selectors against one fixed text and compares the path of the element found, or
 * the error message without the selector's JSON. The text mixes prefixed and unprefixed elements
 * of the same local name at different depths, so each condition can change which one is meant.
 */
import { expect, it, test } from 'vitest'
import { parseSourceXmlRanges } from './elements'
import { elementPathOf, resolveXmlSelector, type XmlSelector } from './selector'

const W = 'urn:w'
/**
 * The three `p` elements stand at [0], [1] and [2,0]; only the middle one has no namespace.
 */
const text = `<w:doc xmlns:w="${W}"><w:p id="1"><w:r/><w:t/></w:p><p id="2"/><w:box><w:p id="3" w:k="v"><w:r><w:t/></w:r></w:p></w:box></w:doc>`

/** The path of what the selector finds, or the failure. */
function find(selector: XmlSelector): string {
  const elements = parseSourceXmlRanges(text)
  try {
    return `[${elementPathOf(elements, resolveXmlSelector(elements, selector)).join()}]`
  } catch (error) {
    return (error as Error).message.replace(/: \{.*/, '')
  }
}

// A bare `p` matches any prefix, so its occurrence 1 is [1], while `w:p` skips that element and
// reaches [2,0]. `children` looks one level down and so finds [0] alone, whereas `descendants`
// also accepts [2,0].
test.each<[XmlSelector, string]>([
  [{ name: 'doc' }, '[]'],
  [{ name: 'p' }, 'XML selector must resolve exactly once, found 3'],
  [{ name: 'w:p', occurrence: 1 }, '[2,0]'],
  [{ name: 'p', occurrence: 1 }, '[1]'],
  [{ name: 'p', occurrence: 3 }, 'XML selector occurrence not found'],
  [{ expandedName: { namespaceUri: null, localName: 'p' } }, '[1]'],
  [{ name: 'p', elementPath: [2, 0] }, '[2,0]'],
  [{ name: 'r', elementPath: [2, 0] }, 'XML selector must resolve exactly once, found 0'],
  [{ name: 'p', elementPath: [7] }, 'XML selector must resolve exactly once, found 0'],
  [{ name: 'p', attributes: { id: '2' } }, '[1]'],
  [{ name: 'p', attributes: { missing: '' } }, 'XML selector must resolve exactly once, found 0'],
  [{ name: 'p', attributePredicates: [{ name: { namespaceUri: W, localName: 'k' }, value: 'v' }] }, '[2,0]'],
  [{ name: 't', parent: { name: 'r' } }, '[2,0,0,0]'],
  [{ name: 't', ancestor: { name: 'box' } }, '[2,0,0,0]'],
  [{ name: 'p', children: [{ name: 't' }] }, '[0]'],
  [{ name: 'p', descendants: [{ name: 't' }, { name: 'r' }], occurrence: 1 }, '[2,0]'],
  [{ attributes: { id: '1' } }, 'XML selector requires name or expandedName'],
  [{ name: 't', parent: {} }, 'XML selector requires name or expandedName'],
])('%j finds %s', (selector, found) => {
  expect(find(selector)).toBe(found)
})

// The demand for a name is made while an element is tested, so an empty list gets as far as the
// count.
it('needs no name where there are no elements', () => {
  expect(() => resolveXmlSelector([], { attributes: {} })).toThrow('found 0')
})
