/*
 * Pins the exact text that the XML edits produce, blanks and quotes included. Most cases are table
 * rows of a title, a postponed edit and the expected string. The edit runs through one helper that
 * turns a thrown error into its message, so results and failures are compared alike. The last
 * group works on one fixed text and selects runs of its children.
 */
import { describe, expect, it, test } from 'vitest'
import * as edits from './edits'
import type { XmlName } from './elements'

/**
 * Selects by local name, so it would also find `<w:a>`, as the case of the empty element below
 * shows.
 */
const a = { name: 'a' }
/**
 * The name `x` is left out on purpose of the cases below: a child without a rank never counts as a
 * later one, so nothing is placed before it.
 */
const order = ['k', 'b', 'c']

type Edit = () => string

/** Runs an edit; a failure is its message. */
function outcome(edit: Edit): string {
  try {
    return edit()
  } catch (error) {
    return (error as Error).message
  }
}

describe('attributes', () => {
  // Returns a function instead of the result, so that an edit that throws does so inside `outcome`
  // and not while the table is being built.
  const set =
    (text: string, name: XmlName, value: string): Edit =>
    () =>
      edits.setXmlAttribute(text, a, name, value)
  // Two prefixes share `urn:q`, and the first one bound is used, hence `q:b`. `urn:d` is bound
  // only as the default namespace, which does not apply to attributes, so a name in it cannot be
  // written.
  const scope = 'xmlns="urn:d" xmlns:q="urn:q" xmlns:q2="urn:q"'
  // An equal decoded value returns the text untouched, so `&#65;` is not rewritten as `A`. A
  // changed value keeps its own quotes, and so in single quotes only the apostrophe is escaped. A
  // new attribute goes directly before the slash or bracket: the two blanks of `<a  />` stay and
  // its own makes three. The slash in `c="/"` must not be taken for the end of the tag.
  test.each<[string, Edit, string]>([
    ['keeps how an equal value is written', set(`<a b="&#65;"/>`, 'b', 'A'), `<a b="&#65;"/>`],
    ['keeps the quotes', set(`<a b = 'x' c="1"/>`, 'b', `"it's"`), `<a b = '"it&apos;s"' c="1"/>`],
    ['adds before the slash', set('<a  />', 'b', '<1>'), '<a   b="&lt;1&gt;"/>'],
    ['adds before the bracket', set('<a c="/">x</a>', 'b', '1'), '<a c="/" b="1">x</a>'],
    ['finds a prefix', set(`<a ${scope}/>`, { namespaceUri: 'urn:q', localName: 'b' }, '1'), `<a ${scope} q:b="1"/>`],
    [
      'knows xml',
      set('<a/>', { namespaceUri: 'http://www.w3.org/XML/1998/namespace', localName: 'space' }, 'preserve'),
      '<a xml:space="preserve"/>',
    ],
    [
      'never uses the default namespace',
      set(`<a ${scope}/>`, { namespaceUri: 'urn:d', localName: 'b' }, '1'),
      'Cannot insert expanded-name attribute without an in-scope prefix: {urn:d}b',
    ],
    [
      'refuses forbidden characters',
      set('<a/>', 'b', '\0'),
      'XML attribute value contains a character forbidden by XML 1.0',
    ],
    [
      'removes with the blank before',
      () => edits.removeXmlAttribute('<a b="1"\n c="2" d="3"/>', a, 'c'),
      '<a b="1" d="3"/>',
    ],
    ['removes nothing', () => edits.removeXmlAttribute('<a b="1"/>', a, 'c'), '<a b="1"/>'],
  ])('%s', (_, edit, expected) => {
    expect(outcome(edit)).toBe(expected)
  })
})

describe('children', () => {
  // A null `xml` asks for removal, and `prepend` matters only when no child of that name exists
  // yet.
  const upsert =
    (text: string, xml: string | null, prepend?: boolean): Edit =>
    () =>
      edits.upsertXmlElementChild(text, a, 'b', xml, prepend)
  // An absent `occurrence` arrives as undefined and falls back to 0, the first child of that name.
  const place =
    (text: string, name: string, xml: string | null, occurrence?: number): Edit =>
    () =>
      edits.upsertXmlElementChildOrdered(text, a, name, xml, { schemaOrder: order, occurrence })
  // Gives no schema order, so the choice names themselves decide where a new member goes. In
  // `<a><z/></a>` the `z` has no rank, and `c` lands at the end.
  const choose =
    (text: string, selectedName: string | null, xml: string | null): Edit =>
    () =>
      edits.setXmlElementChoice(text, a, { choiceNames: ['b', 'c'], selectedName, xml })

  // With the order k, b, c, a new `b` has rank 1 and goes before the first child of higher rank,
  // here `c`; with only `k` and `x` present it goes last. If a `b` exists, occurrence 1 is put
  // right after it without looking at ranks, while occurrence 2 would leave a gap and fails. The
  // unknown-name case needs `<a></a>`, because a self-closing parent is filled before the order is
  // consulted.
  test.each<[string, Edit, string]>([
    ['append', () => edits.appendXmlElementChild('<a> <b/> </a>', a, '<c/>'), '<a> <b/> <c/></a>'],
    [
      'append to an empty element',
      () => edits.appendXmlElementChild('<w:a x="1" / >', { name: 'a' }, '<c/>'),
      '<w:a x="1" ><c/></w:a>',
    ],
    ['replace content', () => edits.replaceXmlElementInner('<a>old</a >', a, '<c/>'), '<a><c/></a >'],
    ['upsert replaces', upsert('<a> <b>1</b> <b/></a>', '<b/>'), '<a> <b/> <b/></a>'],
    ['upsert removes', upsert('<a> <b/> </a>', null), '<a>  </a>'],
    ['upsert removes nothing', upsert('<a/>', null), '<a/>'],
    ['upsert appends', upsert('<a><c/></a>', '<b/>'), '<a><c/><b/></a>'],
    ['upsert prepends', upsert('<a><c/></a>', '<b/>', true), '<a><b/><c/></a>'],
    ['upsert fills an empty parent', upsert('<a/>', '<b/>', true), '<a><b/></a>'],
    ['ensure keeps', () => edits.ensureXmlElementChild('<a><b/></a>', a, 'b', '<b>no</b>'), '<a><b/></a>'],
    ['ensure adds', () => edits.ensureXmlElementChild('<a><c/></a>', a, 'b', '<b/>', true), '<a><b/><c/></a>'],
    ['order: before a later one', place('<a><c/><x/></a>', 'b', '<b/>'), '<a><b/><c/><x/></a>'],
    ['order: at the end', place('<a><k/><x/></a>', 'b', '<b/>'), '<a><k/><x/><b/></a>'],
    ['order: after its likes', place('<a><b/><x/></a>', 'b', '<b>2</b>', 1), '<a><b/><b>2</b><x/></a>'],
    [
      'order: leaves no gap',
      place('<a><b/></a>', 'b', '<b/>', 2),
      'Cannot insert XML child occurrence 2; next occurrence is 1',
    ],
    ['order: removes', place('<a><b/><b>2</b></a>', 'b', null, 1), '<a><b/></a>'],
    ['order: wrong occurrence', place('<a/>', 'b', null, -1), 'Invalid XML child occurrence: -1'],
    ['order: unknown name', place('<a></a>', 'y', '<y/>'), 'XML child is missing from the schema order: y'],
    ['choice: replaces where the other stood', choose('<a><c/><z/></a>', 'b', '<b/>'), '<a><b/><z/></a>'],
    ['choice: none', choose('<a><c/></a>', null, null), '<a></a>'],
    ['choice: first', choose('<a><z/></a>', 'c', '<c/>'), '<a><z/><c/></a>'],
    [
      'choice: torn',
      choose('<a><b/><c/></a>', 'b', '<b/>'),
      'XML choice group must contain at most one child, found 2',
    ],
    [
      'choice: stranger',
      choose('<a/>', 'z', '<z/>'),
      'Selected XML child is not a member of the declared choice group',
    ],
    ['choice: half', choose('<a/>', 'b', null), 'XML choice selectedName and xml must both be null or both be present'],
    ['sibling before', () => edits.insertXmlElementSibling('<r><a/></r>', a, '<b/>', 'before'), '<r><b/><a/></r>'],
    ['sibling after', () => edits.insertXmlElementSibling('<r><a></a></r>', a, '<b/>', 'after'), '<r><a></a><b/></r>'],
    ['remove', () => edits.removeXmlElement('<r> <a>1</a> </r>', a), '<r>  </r>'],
    ['unwrap', () => edits.unwrapXmlElement('<r><a><p/><in> <x/></in></a></r>', a, 'in'), '<r> <x/></r>'],
    [
      'unwrap nothing',
      () => edits.unwrapXmlElement('<r><a>text</a></r>', a, 'in'),
      'XML element has no child to unwrap: in',
    ],
  ])('%s', (_, edit, expected) => {
    expect(outcome(edit)).toBe(expected)
  })
})

describe('a range of children', () => {
  // The children x, b, c, b, y have positions 0 to 4. The blanks and commas between them show
  // which text an edit keeps, and the second `b` makes that name ambiguous.
  const text = '<a><x/> <b/>,<c/>,<b i="2"/> <y/></a>'
  const replace = (first: string, last: string, replacement: edits.XmlChildRangeReplacement) =>
    outcome(() =>
      edits.replaceXmlElementChildRange(text, a, {
        firstChild: { name: first },
        lastChild: { name: last },
        replacement,
      }),
    )

  it('is replaced whole, or kept with new content around it', () => {
    expect(replace('x', 'c', { mode: 'replace', xml: '<n/>' })).toBe('<a><n/>,<b i="2"/> <y/></a>')
    // Three children need four pieces. `<g>` goes before `x`, null keeps the blank after it,
    // `</g>` takes the place of the comma between `b` and `c`, and `!` follows `c`. The next comma
    // lies outside the range and stays.
    expect(replace('x', 'c', { mode: 'preserve', around: ['<g>', null, '</g>', '!'] })).toBe(
      '<a><g><x/> <b/></g><c/>!,<b i="2"/> <y/></a>',
    )
  })

  it('fails when it is unclear', () => {
    expect(replace('y', 'x', { mode: 'replace', xml: '' })).toBe('XML child range is reversed: 4-0')
    // A selector without an occurrence must match exactly one child; it does not fall back to the
    // first.
    expect(replace('b', 'y', { mode: 'replace', xml: '' })).toContain('must resolve to one child, found 2')
  })
})
