/*
 * Runs anchor creation on small documents built from string helpers and compares the element paths
 * of the targets, or the error message, with what is expected. Further tests look at the derived
 * id and at the branch group that the targets refer to.
 */
import { describe, expect, it, test } from 'vitest'
import { createLogicalXmlAnchor, type LogicalAnchorOptions } from './logical-anchor'

const mc = 'http://schemas.openxmlformats.org/markup-compatibility/2006'
/**
 * Declares `n` and `o` on the root, so that a `Requires` written with either prefix resolves
 * inside every branch.
 */
const doc = (content: string) => `<doc xmlns:mc="${mc}" xmlns:n="urn:n" xmlns:o="urn:o">${content}</doc>`
const choice = (requires: string, content: string) => `<mc:Choice Requires="${requires}">${content}</mc:Choice>`
const fallback = (content: string) => `<mc:Fallback>${content}</mc:Fallback>`
const alternate = (...branches: string[]) => `<mc:AlternateContent>${branches.join('')}</mc:AlternateContent>`

/** The element paths of an anchor's targets, or the failure. */
function anchor(content: string, options: LogicalAnchorOptions = {}): string {
  try {
    const { targets } = createLogicalXmlAnchor('/a.xml', doc(content), { name: 'p' }, options)
    // Paths leave out the root: `[0,1,0]` is the first child of `doc`, its second branch, and the
    // first element in there.
    return targets.map((target) => `[${target.ref.elementPath.join()}]`).join(' ')
  } catch (error) {
    return (error as Error).message
  }
}

/**
 * With `urn:n` supported the Choice is active and the target is `[0,0,0]`; with no support it is
 * the Fallback's `[0,1,0]`.
 */
const both = alternate(choice('n', '<p/>'), fallback('<p/>'))
const supported = { supportedNamespaceUris: ['urn:n'] }
const mirror = { policy: 'mirror-branches' } as const

// Each row gives a title, the content, the options and the expected paths or message. In the row
// with `n o`, support for `urn:n` alone does not activate the first Choice, since every required
// prefix must be supported; the second Choice wins.
test.each<[string, string, LogicalAnchorOptions, string]>([
  ['the active choice', both, supported, '[0,0,0]'],
  ['the fallback', both, {}, '[0,1,0]'],
  ['a later choice', alternate(choice('n o', '<p/>'), choice('n', '<p/>')), supported, '[0,1,0]'],
  ['no choice without needs', alternate('<mc:Choice><p/></mc:Choice>', fallback('<p/>')), supported, '[0,1,0]'],
  ['every branch', both, { ...mirror, ...supported }, '[0,0,0] [0,1,0]'],
  ['the wrapper', both, { policy: 'wrapper-ownership' }, '[0]'],
  ['a plain element', '<p/>', {}, '[0]'],
  ['nested content', alternate(choice('n', both), fallback('<p/>')), supported, '[0,0,0,0,0]'],
  ['no wrapper', '<p/>', { policy: 'wrapper-ownership' }, 'Wrapper-ownership anchor requires mc:AlternateContent'],
  ['nothing to mirror', '<p/>', mirror, 'Mirror AlternateContent anchor has no branch targets'],
  [
    'half a mirror',
    alternate(choice('n', '<p/>'), fallback('')),
    mirror,
    'Mirror AlternateContent anchor has no match in one of the branches',
  ],
  [
    'nothing active',
    alternate(choice('n', '<p/>'), fallback('')),
    {},
    'Logical XML anchor has no match in the active AlternateContent branch',
  ],
  ['two', '<p/><p/>', {}, 'Logical XML anchor is ambiguous in outside AlternateContent: 2 matches'],
  [
    'two in a branch',
    alternate(fallback('<p/><p/>')),
    {},
    'Logical XML anchor is ambiguous in AlternateContent branch 0 at ownership depth 0: 2 matches',
  ],
  ['in and out', `<p/>${both}`, {}, 'Logical XML anchor spans more than one AlternateContent ownership group'],
  ['side by side', both + both, {}, 'Logical XML anchor spans more than one AlternateContent ownership group'],
  ['beside branches', alternate('<p/>'), {}, 'Logical XML anchor matched content outside a Choice/Fallback branch'],
  [
    'two fallbacks',
    alternate(fallback('<p/>'), fallback('')),
    {},
    'mc:AlternateContent contains more than one Fallback branch',
  ],
  ['none', '', {}, 'Logical XML anchor selector did not resolve: {"name":"p"}'],
])('finds %s', (_, content, options, expected) => {
  // A failure comes back from `anchor` as text, so rows that succeed and rows that throw share
  // this one comparison.
  expect(anchor(content, options)).toBe(expected)
})

describe('the derived id', () => {
  const id = (content: string) => createLogicalXmlAnchor('a.xml', doc(content), { name: 'p' }, supported).anchorId

  it('changes with the source of the alternate content', () => {
    expect(id(both)).toMatch(/^logical-[0-9a-f]{16}$/)
    expect(id(both)).toBe(id(both))
    // Only the Fallback's source differs, by one space, and the target lies in the Choice. The id
    // must change all the same, because it depends on the whole wrapper.
    expect(id(both)).not.toBe(id(both.replace('<p/></mc:Fallback>', '<p /></mc:Fallback>')))
  })
})

it('records each branch with what it requires', () => {
  const { branchGroup, targets } = createLogicalXmlAnchor('a.xml', doc(both), { name: 'p' }, supported)
  expect(branchGroup).toMatchObject({
    activeBranchIndex: 0,
    branches: [
      { kind: 'Choice', choiceIndex: 0, requires: ['n'], requiredNamespaceUris: ['urn:n'] },
      { kind: 'Fallback', choiceIndex: null, requires: [] },
    ],
  })
  // The index in the chain counts among the branches of the group, so 0 is the Choice.
  expect(targets[0]!.ownershipChain).toEqual([{ group: branchGroup, branchIndex: 0 }])
})
