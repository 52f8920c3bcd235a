/*
 * Checks where XML edits land when steps run one after another on a single text, above all whether
 * an anchor still means the same element after the text around it has changed. Each case builds
 * steps with the small helpers and passes them to `run`, which gives back the final text or the
 * error's message, so both outcomes are compared as plain strings. Most cases end by setting the
 * attribute `m`, whose place in the result shows which element the anchor stood for.
 */
import { describe, expect, it, test } from 'vitest'
import { createLogicalXmlAnchor } from '../source/logical-anchor'
import { createXmlElementSourceRef } from '../source/reference'
import type { XmlSelector } from '../source/selector'
import { tempXmlAnchor, type XmlAnchorCapture, type XmlMutation, type XmlMutationTarget } from './mutation'
import { applySourceXmlMutationSequence } from './xml-mutation'

/**
 * Written without the leading slash that `run` gives to the sequence, so the steps count as the
 * same part only because both paths are normalized.
 */
const partPath = 'a.xml'
type Step = XmlMutation<string> | XmlAnchorCapture<string>

/** The text after all steps, or the failure. */
function run(text: string, ...steps: Step[]): string {
  try {
    return applySourceXmlMutationSequence('/a.xml', text, steps)
  } catch (error) {
    return (error as Error).message
  }
}

const capture = (anchorId: string, selector: XmlSelector, more: Partial<XmlAnchorCapture<string>> = {}): Step => ({
  partPath,
  type: 'xml.anchor.capture',
  anchorId,
  selector,
  ...more,
})
const mark = (selector: XmlMutationTarget, value = '1'): Step => ({
  partPath,
  type: 'xml.attribute.set',
  selector,
  name: 'm',
  value,
})
const insert = (selector: XmlMutationTarget, position: 'before' | 'after', xml: string): Step => ({
  partPath,
  type: 'xml.sibling.insert',
  selector,
  position,
  xml,
})
const remove = (selector: XmlMutationTarget): Step => ({ partPath, type: 'xml.element.remove', selector })
/**
 * The path counts child elements from the root, starting at 0: `at('l')` is the root itself,
 * `at('p', 2)` its third child, and `at('t', 0, 0)` the first child of the first child.
 */
const at = (name: string, ...elementPath: number[]): XmlSelector => ({ name, elementPath })
const a = tempXmlAnchor('a')

describe('a captured anchor', () => {
  // The two middle elements are written alike, and the anchor is put on the second of them, index
  // 2. Source text alone can't tell them apart, so a wrong choice shows up as `m` on the
  // neighbour.
  const list = '<l><p>1</p><p/><p/><p>4</p></l>'
  // Each row gives the steps that follow the capture. Removing the first `p`, for example, shifts
  // the anchored element from index 2 to 1, and the mark must land there, not on the equal element
  // now at 0. An upsert with null as its XML removes the first `p` as well, and so expects the
  // same text.
  test.each<[string, Step[], string]>([
    ['survives changes of its element', [mark(a), mark(a, '2')], '<l><p>1</p><p/><p m="2"/><p>4</p></l>'],
    [
      'moves when siblings come before',
      [insert(at('p', 0), 'before', '<q/><q/>'), mark(a)],
      '<l><q/><q/><p>1</p><p/><p m="1"/><p>4</p></l>',
    ],
    [
      'stays when siblings come after',
      [insert(a, 'after', '<p/>'), mark(a)],
      '<l><p>1</p><p/><p m="1"/><p/><p>4</p></l>',
    ],
    [
      'moves with siblings put before itself',
      [insert(a, 'before', '<p/>'), mark(a)],
      '<l><p>1</p><p/><p/><p m="1"/><p>4</p></l>',
    ],
    [
      'is not taken for an equal sibling after a removal',
      [remove(at('p', 0)), mark(a)],
      '<l><p/><p m="1"/><p>4</p></l>',
    ],
    [
      'is not taken for an equal sibling after a child was upserted',
      [{ partPath, type: 'xml.child.upsert', selector: at('l'), childName: 'p', xml: null }, mark(a)],
      '<l><p/><p m="1"/><p>4</p></l>',
    ],
    ['ends with its element', [remove(a), mark(a)], 'Transaction XML anchor target was removed'],
    [
      'ends with the range that held it',
      [
        {
          partPath,
          type: 'xml.child-range.replace',
          selector: at('l'),
          firstChild: { name: 'p', occurrence: 1 },
          lastChild: { name: 'p', occurrence: 2 },
          replacement: { mode: 'replace', xml: '<p/>' },
        },
        mark(a),
      ],
      'Transaction XML anchor target was removed',
    ],
    [
      'follows a preserved element into a moved range',
      [
        {
          partPath,
          type: 'xml.child-range.replace',
          selector: at('l'),
          firstChild: { name: 'p', occurrence: 0 },
          lastChild: { name: 'p', occurrence: 2 },
          replacement: { mode: 'preserve', around: ['<q/>', null, null, ''] },
        },
        mark(a),
      ],
      '<l><q/><p>1</p><p/><p m="1"/><p>4</p></l>',
    ],
    ['can be taken once', [capture('a', at('l'))], 'Transaction XML anchor is already captured: a'],
  ])('%s', (_, steps, expected) => {
    // The capture comes first in each row, which is why a row that captures `a` again must fail.
    expect(run(list, capture('a', at('p', 2)), ...steps)).toBe(expected)
  })

  // The anchor was chosen by its `id`, not by a path. Replacing the inner XML puts the element
  // with that `id` one level deeper and gives it text, and the mark still finds it. In the second
  // run no element with `id` 2 is left, so the anchor is reported as missing.
  it('is found by what it was chosen for when its place and source changed', () => {
    const steps = [
      capture('a', { name: 'p', attributes: { id: '2' } }),
      { partPath, type: 'xml.inner.replace', selector: at('l'), xml: '<p id="1"/><g><p id="2">new</p></g>' } as const,
      mark(a),
    ]
    expect(run('<l><p id="1"/><p id="2"/></l>', ...steps)).toBe('<l><p id="1"/><g><p id="2" m="1">new</p></g></l>')
    expect(run('<l><p id="1"/><p id="2"/></l>', ...steps.slice(0, 1), remove(at('p', 1)), mark(a))).toBe(
      'Transaction XML anchor is missing',
    )
  })

  it('keeps its index when formatting splits its run', () => {
    const format = {
      partPath,
      type: 'xml.text-stream.format',
      selector: at('r', 0),
      textElementNames: ['t'],
      runElementNames: ['r'],
      propertyContainerName: 'rPr',
      properties: { b: '<b/>' },
      start: 1,
      end: 2,
    } as const
    // Formatting from 1 to 2 covers the `b` of `abc`, so the first run becomes three. The anchor
    // `a` stays on the piece at index 0, while `next` has to move from index 1 to 3.
    const text = '<p><r><t>abc</t></r><r><t>d</t></r></p>'
    const captures = [capture('a', at('r', 0)), capture('next', at('r', 1)), capture('inner', at('t', 0, 0))]
    const split = '<p><r m="1"><t>a</t></r><r><rPr><b/></rPr><t>b</t></r><r><t>c</t></r><r m="2"><t>d</t></r></p>'
    expect(run(text, ...captures, { ...format, selector: a }, mark(a), mark(tempXmlAnchor('next'), '2'))).toBe(split)
    // The text element inside the split run is rewritten, so an anchor on it ends instead of
    // settling on one of the three pieces.
    expect(run(text, ...captures, format, mark(tempXmlAnchor('inner')))).toBe(
      'Transaction XML anchor target was removed',
    )
  })
})

describe('alternate content', () => {
  const mc = 'http://schemas.openxmlformats.org/markup-compatibility/2006'
  // `Requires="n"` points to `urn:n`, which `anchor` lists as supported, so the choice is the
  // active branch and the fallback the inactive one.
  const doc = (choice: string, fallback: string, before = '') =>
    `<l xmlns:mc="${mc}" xmlns:n="urn:n">${before}<mc:AlternateContent><mc:Choice Requires="n">${choice}</mc:Choice><mc:Fallback>${fallback}</mc:Fallback></mc:AlternateContent></l>`
  const text = doc('<p><t/></p>', '<p><t/></p>')
  const anchor = (policy: 'mirror-branches' | 'active-branch-only' | 'wrapper-ownership') =>
    createLogicalXmlAnchor('a.xml', text, { name: 'p' }, { policy, supportedNamespaceUris: ['urn:n'] })

  it('is edited in every branch, or in the active one, or as a whole', () => {
    expect(run(text, mark(anchor('mirror-branches')))).toBe(doc('<p m="1"><t/></p>', '<p m="1"><t/></p>'))
    expect(run(text, mark(anchor('active-branch-only')))).toBe(doc('<p m="1"><t/></p>', '<p><t/></p>'))
    // Here the wrapper stands for the element: the sibling goes before the whole
    // `AlternateContent`, not into a branch.
    expect(run(text, insert(anchor('wrapper-ownership'), 'before', '<q/>'))).toBe(
      doc('<p><t/></p>', '<p><t/></p>', '<q/>'),
    )
  })

  it('keeps an anchor in its branch', () => {
    const active = anchor('active-branch-only')
    // The anchor was made from the original text, yet it is used after the wrapper has moved and
    // again after its own first mark. The second value replaces the first in the same branch.
    expect(run(text, insert(at('AlternateContent', 0), 'before', '<q/>'), mark(active), mark(active, '2'))).toBe(
      doc('<p m="2"><t/></p>', '<p><t/></p>', '<q/>'),
    )
    // The path leads through the wrapper and the choice to its `p`. The fallback still holds an
    // equal element, which must not be taken in its place.
    expect(run(text, remove(at('p', 0, 0, 0)), mark(active))).toBe('Transaction XML anchor is missing')
  })

  it('gives a scoped capture one node for each mirrored owner', () => {
    const within = anchor('mirror-branches')
    // Two mirrored owners with one `t` each give a single anchor that stands for two nodes, so one
    // mark changes both.
    expect(run(text, capture('a', { name: 't' }, { within, scope: 'child' }), mark(a))).toBe(
      doc('<p><t m="1"/></p>', '<p><t m="1"/></p>'),
    )
    expect(run(text, capture('a', { name: 'x' }, { within }))).toBe(
      'Scoped transaction XML anchor must resolve once per owner, found 0',
    )
  })
})

it('names the new children of a replaced range', () => {
  const replace = (
    resultAnchors: { anchorId: string; childOffset: number; expandedName: { namespaceUri: null; localName: string } }[],
  ): Step => ({
    partPath,
    type: 'xml.child-range.replace',
    selector: at('l'),
    firstChild: { name: 'x' },
    lastChild: { name: 'x' },
    replacement: { mode: 'replace', xml: '<p/><q/>' },
    resultAnchors,
  })
  // Offsets count the elements of the replacement from 0, so `q` is at 1. Offset 2 lies past the
  // end, and offset 0 is the `p`, whose name doesn't match.
  const q = { anchorId: 'a', childOffset: 1, expandedName: { namespaceUri: null, localName: 'q' } }
  expect(run('<l><x/></l>', replace([q]), mark(a))).toBe('<l><p/><q m="1"/></l>')
  expect(run('<l><x/></l>', replace([{ ...q, childOffset: 2 }]))).toBe(
    'XML child-range result anchor offset is outside the replacement: 2',
  )
  expect(run('<l><x/></l>', replace([{ ...q, childOffset: 0 }]))).toBe(
    'XML child-range result anchor element name does not match: a',
  )
  expect(run('<l><x/></l>', replace([q, q]))).toBe('XML child-range result anchor is declared more than once: a')
})

it('follows a source reference, and refuses those of other parts', () => {
  const text = '<l><p/><p>2</p></l>'
  const ref = createXmlElementSourceRef('a.xml', text, at('p', 1))
  // The insertion moves the referenced element from index 1 to 2, and the first mark changes its
  // source; the second mark must still reach it.
  expect(run(text, insert(at('p', 0), 'after', '<q/>'), mark(ref), mark(ref, '2'))).toBe(
    '<l><p/><q/><p m="2">2</p></l>',
  )
  expect(run(text, mark({ ...ref, partPath: 'b.xml' }))).toBe(
    'XML source reference part path does not match its mutation',
  )
  expect(run(text, mark(a))).toBe('Transaction XML anchor is not captured: a')
})
