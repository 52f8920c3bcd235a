/*
 * Checks the bookkeeping of co-authoring piece by piece: reading scope names, deciding who may
 * change a scope, handing out ids, following the stored base version and agreeing on a replay
 * version. The tests share no state, but inside one the order of calls matters, since table, pool
 * and cursor carry on from earlier lines. In both tables of cases an expected string is the text
 * of an error.
 */
import { expect, test } from 'vitest'
import type { AssetPort, IdSegment } from './adapter'
import { negotiateReplayProtocol } from './adapter'
import { createBaseVersionCursor } from './base-version'
import { IdPool } from './id-pool'
import { LeaseTable } from './lease-table'
import { parseScopeId } from './scope-id'

test.each([
  ['doc', []],
  ['doc/page:7', [{ name: 'page', key: '7' }]],
  ['doc/page-order', [{ name: 'page-order' }]],
  ['doc/page:1:2', [{ name: 'page', key: '1:2' }]],
  ['doc/cell:a%2Fb', [{ name: 'cell', key: 'a/b' }]],
  ['doc/page:', "empty scope key in 'doc/page:'"],
  ['document/page:1', "scope id must start with 'doc': 'document/page:1'"],
  ['doc/p%', "invalid scope token 'p%' in 'doc/p%'"],
  [7, 'scope id must be a string'],
])('the scope %s', (id, expected) => {
  if (typeof expected === 'string') expect(() => parseScopeId(id)).toThrow(expected)
  else expect(parseScopeId(id)).toEqual(expected)
})

test('a lease table decides who may go ahead', () => {
  const table = new LeaseTable()
  const holder = { participantId: 'bob' }
  table.setRemoteHolds([{ holder, scopes: ['doc/page:2'] }])
  // Both scopes are missing, but only page 2 overlaps what bob holds, so page 1 stays out of the
  // answer.
  expect(table.arbitrate(['doc/page:1', 'doc/page:2'])).toEqual({ state: 'contested', holder, scopes: ['doc/page:2'] })
  expect(table.arbitrate(['doc/page:1'])).toEqual({ state: 'acquire', scopes: ['doc/page:1'] })
  const token = table.beginAcquire(['doc/page:1'])
  // Page 1 is still missing, but the open note covers it, so nothing is left to ask for.
  expect(table.arbitrate(['doc/page:1'])).toEqual({ state: 'pending' })
  table.endAcquire(token)
  const lease = (leaseId: string, ...scopes: string[]) => table.grant({ leaseId, scopes, expiresAt: 0 })
  lease('a', 'doc/page:1')
  lease('b', 'doc/page:3')
  // `doc` covers both pages, so the earlier leases are left with nothing and their ids come back.
  expect(lease('c', 'doc')).toEqual(['a', 'b'])
  // What is held here is never contested, whatever others are said to hold.
  expect(table.arbitrate(['doc/page:2'])).toEqual({ state: 'held' })
  // Granting the same id again replaces its entry, so `doc` shrinks to page 3.
  lease('c', 'doc/page:3')
  expect(table.heldScopes()).toEqual(['doc/page:3'])
})

test('ids come from granted blocks, and shortages share one request', async () => {
  const asked: string[] = []
  const answers: (IdSegment | undefined)[] = [{ start: 100, count: 20 }, undefined]
  const pool = new IdPool({
    idSegments: [{ space: 'shapeId', start: 1, count: 2 }],
    requestIdSegment: async (space) => {
      asked.push(space!)
      return answers.shift()
    },
  })
  expect([pool.take('shapeId'), pool.take('shapeId')]).toEqual([1, 2])
  expect(() => pool.take('shapeId')).toThrow('No shapeId ids left')
  expect(await pool.ensure('shapeId', 20)).toBe(true)
  // The failed take and the ensure both ran short, yet only one request went out.
  expect(asked).toEqual(['shapeId'])
  expect(pool.take('shapeId')).toBe(100)
  // One of 100 to 119 is taken, so 19 are left for the 20 wanted, and the second answer brings no
  // block.
  expect(await pool.ensure('shapeId', 20)).toBe(false)
})

test('a newer stored version takes the place of the known one', () => {
  const cursor = createBaseVersionCursor({ baseRevision: 4, baseVersionId: 'a' }, { seedFromAdapter: true })
  // A different id isn't enough: revision 4 is no further than the known one.
  expect(cursor.advance({ versionId: 'b', throughRevision: 4 })).toBe(false)
  expect(cursor.base).toEqual({ versionId: 'a', throughRevision: 4 })
  expect(cursor.advance({ versionId: 'c', throughRevision: 5, historyBoundary: true })).toBe(true)
  expect(cursor.base).toEqual({ versionId: 'c', throughRevision: 5, historyBoundary: true })
})

// In the second row no entry counts as a grant, which gives undefined; a well-formed but
// unsupported version throws instead.
test.each([
  [['pptx-replay:0', 'pptx-replay:2'], 2],
  [['pptx-replay:02', 'pptx-replay:1234567890', 'docx-replay:2'], undefined],
  [['pptx-replay:3'], 'The join granted pptx-replay:3, which this editor does not speak.'],
])('the grant %s', (capabilities, expected) => {
  const negotiate = (assets?: AssetPort) =>
    negotiateReplayProtocol({
      capabilities,
      format: 'pptx',
      assetProtocol: 2,
      assets,
      kind: 'media',
      supported: [1, 2],
    })
  const port: AssetPort = { upload: async () => '', resolve: async () => new Blob() }
  if (typeof expected === 'string') expect(() => negotiate(port)).toThrow(expected)
  else expect(negotiate(port)).toBe(expected)
  if (expected === 2) expect(() => negotiate()).toThrow('sends media through the asset channel')
})
