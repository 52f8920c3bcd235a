/*
 * Exercises the removal policy on a small package held in memory: what orphan cleanup takes along,
 * what it reports, and which removals are refused and with what message. Small helpers build the
 * mutations, and each evaluation starts from a fresh overlay, so edits made in one case cannot
 * reach another. Most cases only evaluate the policy; the first one also applies the resulting
 * actions and looks at the parts that are left.
 */
import { describe, expect, it, test } from 'vitest'
import type { ContentTypeRemoval, PartRemoval, RelationshipRemoval } from './mutation'
import { SourceMutationOverlay } from './overlay'
import { applyCascadeActions, evaluateRemovalPolicy } from './removal-policy'

/**
 * Ids follow the position in the list, starting at `r1`, and the cases below count on that: for
 * slide 1, `r2` is the picture and `r4` the external address. Reordering a list changes what the
 * cases test.
 */
const relationships = (...targets: readonly string[]) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${targets
    .map((target, i) => {
      const mode = target.startsWith('http') ? ' TargetMode="External"' : ''
      return `<Relationship Id="r${i + 1}" Type="urn:t" Target="${target}"${mode}/>`
    })
    .join('')}</Relationships>`

/** A deck: slide 1 has a picture and notes that point back to it, and shares its layout with slide 2. */
const deck: Readonly<Record<string, string>> = {
  '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
    <Default Extension="rels" ContentType="urn:rels"/><Default Extension="png" ContentType="urn:png"/>
    <Default Extension="xml" ContentType="urn:xml"/><Override PartName="/slide1.xml" ContentType="urn:slide"/></Types>`,
  '_rels/.rels': relationships('deck.xml'),
  'deck.xml': '<deck/>',
  '_rels/deck.xml.rels': relationships('slide1.xml', 'slide2.xml', 'layout.xml'),
  'slide1.xml': '<slide/>',
  '_rels/slide1.xml.rels': relationships('layout.xml', 'picture.png', 'notes.xml', 'http://a.example/', 'missing.xml'),
  'slide2.xml': '<slide layout="r1"/>',
  '_rels/slide2.xml.rels': relationships('layout.xml'),
  'notes.xml': '<notes/>',
  '_rels/notes.xml.rels': relationships('slide1.xml'),
  'layout.xml': '<layout/>',
  'picture.png': '',
}

/**
 * The overlay reads from a plain record and needs no revision or commit, because nothing here is
 * committed.
 */
function overlayOf(parts: Readonly<Record<string, string>> = deck): SourceMutationOverlay {
  return new SourceMutationOverlay({
    hasPart: (path) => path in parts,
    listParts: () => Object.keys(parts),
    readBytes: (path) => new TextEncoder().encode(parts[path]),
  })
}

const orphans = { referencePolicy: 'orphan-cleanup' } as const
/**
 * No policy is set here, so these mutations run under the default, which refuses to remove what is
 * still used. Cases that want cleanup spread `orphans` over them.
 */
const part = (partPath: string): PartRemoval => ({ type: 'part.remove', partPath })
const relationship = (sourcePartPath: string | null, relationshipId: string): RelationshipRemoval => ({
  type: 'package.relationship.remove',
  sourcePartPath,
  relationshipId,
})
const extension = (name: string): ContentTypeRemoval => ({
  type: 'package.content-type.default.remove',
  extension: name,
})

/** The parts that are left when a removal is carried out with all that it takes along. */
function remaining(overlay: SourceMutationOverlay, mutation: PartRemoval | RelationshipRemoval): string[] {
  // The result is undefined only under the policy `none`, as the last test shows, and no caller of
  // this helper uses that.
  const { actions } = evaluateRemovalPolicy(overlay, mutation)!
  const scopes = { relationshipScopes: [], contentTypeScopes: [], partScopes: [] }
  applyCascadeActions(overlay, actions, {}, scopes)
  // The actions cover only what comes along with the removal, so the part itself is removed here.
  if (mutation.type === 'part.remove') overlay.remove(mutation.partPath)
  return overlay.listParts()
}

describe('orphan cleanup', () => {
  it('takes along what only the removed part refers to', () => {
    const overlay = overlayOf()
    // The picture and the notes go, along with the relationships parts of slide 1 and the notes.
    // That the notes point back to slide 1 does not keep either alive. The layout stays because
    // the deck and slide 2 still refer to it.
    expect(remaining(overlay, { ...part('slide1.xml'), ...orphans })).toEqual([
      '[Content_Types].xml',
      '_rels/.rels',
      '_rels/deck.xml.rels',
      '_rels/slide2.xml.rels',
      'deck.xml',
      'layout.xml',
      'slide2.xml',
    ])
    expect(overlay.readText('_rels/deck.xml.rels')).not.toContain('slide1')
    // With the picture gone no `png` part is left, so that default goes as well as the override
    // for slide 1.
    expect(overlay.readText('[Content_Types].xml')).not.toMatch(/png|slide1/)
    // Parts with these two extensions remain, so their defaults stay. The `s` flag is needed
    // because the two stand on different lines.
    expect(overlay.readText('[Content_Types].xml')).toMatch(/rels.*xml/s)
  })

  // The first outcome concerns the relationship itself: slide 1 has no attributes, so nothing in
  // its XML uses any id. Later outcomes concern the target, and an empty list of actions means
  // that nothing else would be removed.
  test.each([
    ['a shared part', relationship('slide1.xml', 'r1'), ['unreferenced', 'retained-shared', 'retained-shared'], []],
    [
      'an only picture',
      relationship('slide1.xml', 'r2'),
      ['unreferenced', 'removed', 'removed', 'not-applicable'],
      ['content-type', 'part'],
    ],
    ['an external target', relationship('slide1.xml', 'r4'), ['unreferenced', 'not-applicable'], []],
    ['a missing target', relationship('slide1.xml', 'r5'), ['unreferenced', 'not-applicable'], []],
    ['an unknown relationship', relationship('slide1.xml', 'r9'), ['not-applicable'], []],
  ])('of a relationship to %s', (_, mutation, outcomes, actions) => {
    const result = evaluateRemovalPolicy(overlayOf(), { ...mutation, ...orphans })!
    expect(result.scope.checks.map(({ outcome }) => outcome)).toEqual(outcomes)
    expect(result.actions.map(({ kind }) => kind)).toEqual(actions)
  })

  it('reports what it removes', () => {
    // The subject's key joins the source part and the id, whereas its `partPath` is the
    // relationships part that holds the entry. The list of actions is matched in order, content
    // type first.
    const { scope } = evaluateRemovalPolicy(overlayOf(), { ...relationship('slide1.xml', 'r2'), ...orphans })!
    expect(scope).toMatchObject({
      mutationType: 'package.relationship.remove',
      policy: 'orphan-cleanup',
      subject: { kind: 'relationship', key: 'slide1.xml#r2', partPath: '_rels/slide1.xml.rels' },
      cascadeActions: [
        { kind: 'content-type', action: 'remove', partPath: '[Content_Types].xml', entryKind: 'Default', key: 'png' },
        { kind: 'part', action: 'remove', partPath: 'picture.png' },
      ],
    })
  })
})

// Slide 2 carries `layout="r1"`, so its relationship `r1` is in use, and so is the relationships
// part that holds it.
describe('refusals', () => {
  // The backslash makes the added name invalid. The same picture is removed in both packages, and
  // here the damage is reported instead of the slide that uses it.
  const damaged = { ...deck, 'a\\b': '' }
  test.each([
    [part('picture.png'), deck, 'OOXML removal of part picture.png is refused, it is used by: slide1.xml#r2'],
    [part('deck.xml'), deck, /used by: \/#r1, _rels\/deck\.xml\.rels$/],
    [part('_rels/slide2.xml.rels'), deck, /used by: slide2\.xml\/@layout$/],
    [part('_rels/.rels'), deck, 'OOXML package cannot do without part: _rels/.rels'],
    [
      relationship('slide2.xml', 'r1'),
      deck,
      /relationship slide2\.xml#r1 is refused, it is used by: slide2\.xml\/@layout$/,
    ],
    [extension('png'), deck, 'OOXML removal of content-type Default:png is refused, it is used by: picture.png'],
    [part('picture.png'), damaged, /blocked by package issues: invalid-part-name in a\\b/],
    [{ ...part('a'), referencePolicy: 'all' as never }, deck, 'Invalid OOXML removal reference policy: all'],
  ])('%j', (mutation, parts, message) => {
    // A string has to occur somewhere in the message, while the patterns that end in `$` also make
    // sure that no further user is listed.
    expect(() => evaluateRemovalPolicy(overlayOf(parts), mutation)).toThrow(message)
  })
})

it('checks nothing when told so, and has nothing against a part that is not there', () => {
  // The deck is in use, so only the policy `none` lets this pass. Undefined means that no check
  // took place, unlike the result below, which records a check that had nothing to apply to.
  expect(evaluateRemovalPolicy(overlayOf(), { ...part('deck.xml'), referencePolicy: 'none' })).toBeUndefined()
  expect(evaluateRemovalPolicy(overlayOf(), part('none.xml'))!.scope.checks).toEqual([
    { kind: 'target-part', key: 'none.xml', outcome: 'not-applicable', references: [] },
  ])
})
