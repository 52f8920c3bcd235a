/*
 * Checks that an undo plan lists what it removes, inserts and expects, that it is refused once an
 * expectation fails, and that source places and author names come out as they should. The plan
 * tests build their documents from one blank base, so that only the paragraphs and fields given
 * differ. The last two tests call the helpers directly, without a plan.
 */
import { describe, expect, it } from 'vitest'
import { authorNameAt, diffAuthorIdentities, mergeAuthorIdentities, recordAuthorName } from './author-identity'
import { createBlankDocument } from '../looks/default-styles'
import type { WordDocument } from '../records/document'
import { assertHistoryExpectations, planDocumentRestore, restoreSourceIdentity } from './restore-plan'
import { stableModelJson } from '../stable-json'
import { createParagraph } from '../text/text'

const base = createBlankDocument('Plan')
const documentOf = (texts: Record<string, string>, more: Partial<WordDocument> = {}): WordDocument => ({
  ...base,
  blocks: Object.entries(texts).map(([id, text]) => createParagraph(id, text)),
  ...more,
})

describe('a plan', () => {
  const before = documentOf({ a: 'one', b: 'two', c: 'three' })
  const after = documentOf({ a: 'one', c: '3', d: 'new' }, { trackChanges: true, zones: [] })
  // The older state is the target and the newer one the current document, as for an undo. Blocks
  // of the target are gone through first, hence the order b, c, d.
  const plan = planDocumentRestore(before, after, new Set(['b', 'c', 'd']))

  it('names what changes, where it goes, and what must still hold', () => {
    expect(plan.removeBlockIds).toEqual(['b', 'c', 'd'])
    // c has no anchors because it directly follows b, which is inserted too; a is the only block
    // that stays.
    expect(plan.insert.map(({ anchors, block }) => [anchors, block.id])).toEqual([
      [['a'], 'b'],
      [[], 'c'],
    ])
    expect([plan.units, plan.clearUnits]).toEqual([{ trackChanges: false }, ['zones']])
    expect(() => assertHistoryExpectations(after, plan)).not.toThrow()
  })

  // In the first case c has another text and d is missing, so both are reported. The emptied a
  // goes unnoticed, as the plan doesn't touch it.
  it.each<[string, Partial<WordDocument>, object]>([
    [
      'changed by another transaction',
      { blocks: [createParagraph('a'), createParagraph('c', 'theirs')] },
      { blockIds: ['c', 'd'] },
    ],
    ['document state changed', { trackChanges: false }, { unit: 'trackChanges' }],
  ])('is refused when %s', (message, change, details) => {
    const act = () => assertHistoryExpectations({ ...after, ...change }, plan)
    expect(act).toThrow(message)
    expect(act).toThrow(
      expect.objectContaining({ code: 'PermissionDenied', details: expect.objectContaining(details) }),
    )
  })

  // Of the 40 blocks before p40, p0 to p7 drop out and p8 to p39 remain.
  it('keeps the nearest 32 anchors', () => {
    const many = Object.fromEntries(Array.from({ length: 41 }, (_, i) => [`p${i}`, '']))
    const { insert } = planDocumentRestore(documentOf(many), documentOf({}), new Set(['p40']))
    expect([insert[0]!.anchors.length, insert[0]!.anchors.at(-1)]).toEqual([32, 'p39'])
  })
})

it('compares content without the places that it was read from', () => {
  const picture = { id: 'x', assetId: 'a', src: 'data:1', sourcePath: 'body-block-1' }
  expect(stableModelJson(picture)).toBe(stableModelJson({ src: 'data:2', assetId: 'a', id: 'x' }))
  const value = { rows: [{ id: 'x', type: 't', sourcePath: 'old' }], other: { id: 'y' } }
  const restored = restoreSourceIdentity(value, new Map([['x', { id: 'x', type: 't', sourcePath: 'new' }]]))
  expect(restored).toEqual({ rows: [{ id: 'x', type: 't', sourcePath: 'new' }], other: { id: 'y' } })
  // An unchanged node has to come back as the same object, not as an equal copy.
  expect(restored.other).toBe(value.other)
})

it('keeps the names that an actor has borne', () => {
  const names = recordAuthorName(recordAuthorName([], 'a', 'Ann', 0), 'a', 'Bob', 10)
  // Ann already was the name at time 5, so the same list comes back. Bob at 5 moves his start from
  // 10 back to 5.
  expect(recordAuthorName(names, 'a', ' Ann ', 5)).toBe(names)
  const renamed = recordAuthorName(names, 'a', 'Bob', 5)
  expect(renamed[0]!.names).toEqual([
    { name: 'Ann', since: 0 },
    { name: 'Bob', since: 5 },
  ])
  expect([authorNameAt(renamed, 'a', 4), authorNameAt(renamed, 'a')]).toEqual(['Ann', 'Bob'])
  const patch = diffAuthorIdentities(names, renamed)!
  expect(mergeAuthorIdentities(names, patch.entries, patch.order)).toEqual(renamed)
  // An entry without names removes the actor.
  expect(mergeAuthorIdentities(names, [{ actorId: 'a' }], [])).toEqual([])
})
