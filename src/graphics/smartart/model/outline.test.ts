/*
 * Checks the reading order of nodes and the tree built from it. Ids are single letters, so an
 * expected order is a plain string.
 */
import { expect, it, test } from 'vitest'
import { type DiagramConnection, drawingmlDiagramSemanticTree, drawingmlDiagramVisualNodes } from './outline'

/** Points by their ids; "doc" is the document node. */
const points = (ids: string) => Array.from(ids, (id) => (id === 'd' ? { id, type: 'doc' } : { id }))

/** Links such as "da" from d to a, with an order where a digit follows. */
const links = (...names: readonly string[]): DiagramConnection[] =>
  names.map((name) => ({
    sourceId: name[0]!,
    targetId: name[1]!,
    ...(name[2] ? { sourceOrder: Number(name[2]) } : {}),
  }))

// In the first row "da0" comes before "db1", and "dc" without an order goes last; e follows its
// parent b, which gives "abec".
test.each([
  ['by their order, children first', 'dabce', links('db1', 'dc', 'da0', 'be'), 'abec'],
  ['with what nothing reaches at the end', 'dabc', links('db'), 'bac'],
  ['as they stand without a document node', 'abc', links('cb', 'ba'), 'abc'],
  ['each once, in a circle too', 'dabc', links('da', 'ab', 'ba', 'bc'), 'abc'],
])('lists nodes %s', (_, ids, connections, expected) => {
  const nodes = drawingmlDiagramVisualNodes(points(ids), connections)
  expect(nodes.map(({ id }) => id).join('')).toBe(expected)
})

// The self link "bb" is ignored, and "cb" comes too late because the first parent, a, wins.
it('hangs nodes without a parent under the document', () => {
  const tree = drawingmlDiagramSemanticTree({ nodes: points('dabc'), connections: links('da', 'dc', 'ab', 'bb', 'cb') })
  expect(tree.edges.map(({ sourceId, targetId, order }) => `${sourceId}${targetId}${order}`)).toEqual([
    'da0',
    'ab0',
    'dc1',
  ])
  // Without a document point or any node, the id falls back to a fixed name.
  expect(drawingmlDiagramSemanticTree({}).documentId).toBe('diagram:doc')
})
