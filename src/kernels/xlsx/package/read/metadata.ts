/*
 * Follows each cell metadata block through its records to a type name and a future metadata block,
 * and collects the positions of those whose `XLDAPR` record is switched on.
 */
import { childOf, childrenOf, descendantsOf, isOn, parseXmlTree } from '../xml-tree'

/** Numbers of the cell metadata entries (from 1) that mark a formula as one whose result spills. */
export function readDynamicArrayEntries(source: string): ReadonlySet<number> {
  const root = parseXmlTree(source)
  const types = childrenOf(childOf(root, 'metadataTypes'), 'metadataType').map(({ attributes }) => attributes.name)
  const future = childrenOf(root, 'futureMetadata').find(({ attributes }) => attributes.name === 'XLDAPR')
  const dynamic = childrenOf(future, 'bk').map((block) =>
    [...descendantsOf(block, 'xda:dynamicArrayProperties')].some(({ attributes }) => isOn(attributes.fDynamic)),
  )
  const entries = new Set<number>()
  childrenOf(childOf(root, 'cellMetadata'), 'bk').forEach((block, index) => {
    // `t` counts types from 1 while `v` counts blocks from 0, so `t` alone is shifted.
    const marks = childrenOf(block, 'rc').some(
      ({ attributes: { t, v } }) => types[Number(t) - 1] === 'XLDAPR' && dynamic[Number(v)],
    )
    if (marks) entries.add(index + 1)
  })
  return entries
}
