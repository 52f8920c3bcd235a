import type { VsdxConnector, VsdxElement, VsdxElementChanges, VsdxShape } from './element'
import type { VsdxPage } from './page'

const indexes = new WeakMap<readonly VsdxElement[], ReadonlyMap<number, VsdxElement>>()

function byNumber(elements: readonly VsdxElement[]): ReadonlyMap<number, VsdxElement> {
  let index = indexes.get(elements)
  if (!index) {
    // The first one of a number counts.
    index = new Map(elements.toReversed().map((element) => [element.sourceShapeId, element]))
    indexes.set(elements, index)
  }
  return index
}

const membersOf = (element: VsdxElement): readonly VsdxElement[] =>
  element.kind === 'image' ? [] : (element.children ?? [])

const flattened = new WeakMap<readonly VsdxElement[], readonly VsdxElement[]>()

/** The elements, each followed by its members at every depth. */
export function withMembers(elements: readonly VsdxElement[]): readonly VsdxElement[] {
  let all = flattened.get(elements)
  if (!all) {
    all = elements.flatMap((element) => [
      element,
      ...(membersOf(element).length ? withMembers(membersOf(element)) : []),
    ])
    flattened.set(elements, all)
  }
  return all
}

/** What changes an element so that its member has the changes. */
export function changesWithin(
  element: VsdxElement,
  memberId: string | undefined,
  changes: VsdxElementChanges,
): VsdxElementChanges {
  if (memberId === undefined) return changes
  const changed = (member: VsdxElement): VsdxElement => {
    if (member.id === memberId) return { ...member, ...changes } as VsdxElement
    const members = membersOf(member)
    return members.length ? ({ ...member, children: members.map(changed) } as VsdxElement) : member
  }
  return { children: membersOf(element).map(changed) }
}

/** The shape that an end is glued to. A shape without a number in the file is found by the one it will get, too. */
export function gluedShape(elements: readonly VsdxElement[], shapeId: number | undefined): VsdxElement | undefined {
  if (shapeId === undefined) return undefined
  const index = byNumber(elements)
  return index.get(shapeId) ?? (shapeId < 0 ? index.get(-shapeId) : undefined)
}

/** The named elements and every connector that runs between two of them, in the page's order. */
export function movingElements(page: Pick<VsdxPage, 'elements'>, elementIds: readonly string[]): VsdxElement[] {
  const named = new Set(elementIds)
  const chosen = withMembers(page.elements.filter((element) => named.has(element.id)))
  const isInside = (connector: VsdxConnector) =>
    connector.fromShapeId !== undefined &&
    connector.toShapeId !== undefined &&
    gluedShape(chosen, connector.fromShapeId) !== undefined &&
    gluedShape(chosen, connector.toShapeId) !== undefined
  return page.elements.filter((element) => named.has(element.id) || (element.kind === 'connector' && isInside(element)))
}

/** Whether people made this group of whole shapes, so that it can be taken apart; devices and icons are drawn of parts. */
export function isMadeGroup(element: VsdxElement): element is VsdxShape {
  if (element.kind !== 'shape' || !element.children?.length || element.semanticRole) return false
  return (element.masterId ?? element.sourceMasterId ?? element.sourceStencilId) === undefined
}

const ASSET_ADDRESS = /^data:([^;,]*);asset=(sha256-[0-9a-f]{64}),/

/** The picture that an address names by its digest, when the host holds its bytes. */
export function vsdxAssetOf(src: string): { readonly id: string; readonly mediaType: string } | undefined {
  const match = ASSET_ADDRESS.exec(src)
  return match ? { id: match[2]!, mediaType: match[1]! } : undefined
}

/** Media types of the pictures that the host holds for these pages, by asset id. */
export function referencedVsdxAssets(pages: readonly VsdxPage[]): Map<string, string> {
  const assets = new Map<string, string>()
  for (const element of pages.flatMap(({ elements }) => withMembers(elements))) {
    const asset = element.kind === 'image' ? vsdxAssetOf(element.src) : undefined
    if (asset) assets.set(asset.id, asset.mediaType)
  }
  return assets
}
