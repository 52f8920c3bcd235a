/*
 * Writes the names of new things into edits that group, copy or move elements to another page, so
 * that the names travel with the edit. Numbers come from `take`, in the order of the actions.
 * Names an action already has are kept, and a copy whose source has members or comments is
 * followed by an update that renames these.
 */
import {
  type CarriedIdentity,
  movingElements,
  type VsdxAction,
  type VsdxActionOf,
  type VsdxElement,
  type VsdxPage,
} from '../model'

export type IdSpace = 'shapeId' | 'commentId' | 'pageId'
export type TakeId = (space: IdSpace) => number

/**
 * Number 41 gives the id `shape-41` and the source id -41.
 */
const identityOf = (take: TakeId): CarriedIdentity => {
  const number = take('shapeId')
  return { id: `shape-${number}`, sourceShapeId: -number }
}

/** The element's members, and its comments, under names of their own. */
function withFreshContent(element: VsdxElement, take: TakeId): VsdxElement {
  // The element's own id stays; only what it holds is renamed. Each child gets its identity before
  // its own content is gone through, so nested shapes are renamed at every depth.
  const { comments } = element
  const renamed = {
    ...element,
    ...(comments && { comments: comments.map((one) => ({ ...one, id: `comment-${take('commentId')}` })) }),
  }
  if (renamed.kind !== 'shape' || !renamed.children) return renamed
  const children = renamed.children.map((child) => withFreshContent({ ...child, ...identityOf(take) }, take))
  return { ...renamed, children }
}

/** What a copy holds gets its names by an action of its own: the copying only names the copy. */
function followUp(pageId: number, id: string, source: VsdxElement, take: TakeId): readonly VsdxAction[] {
  const hasMembers = source.kind === 'shape' && source.children !== undefined
  if (!hasMembers && !source.comments?.length) return []
  const { comments, ...fresh } = withFreshContent(source, take)
  // Only comments and children go into the update, since the rest of the copy is left to the
  // duplicating action.
  const changes = {
    ...(comments && { comments }),
    ...(fresh.kind === 'shape' && fresh.children && { children: fresh.children }),
  }
  return [{ type: 'element.update', pageId, elementId: id, changes } as VsdxAction]
}

function duplicated(action: VsdxActionOf<'elements.duplicate'>, page: VsdxPage, take: TakeId): readonly VsdxAction[] {
  const sources = action.elementIds.flatMap((id) => page.elements.find((element) => element.id === id) ?? [])
  const identities = action.identities ?? action.elementIds.map(() => identityOf(take))
  const groups = new Set(sources.flatMap(({ groupId }) => groupId ?? []))
  // One number for each distinct group, however many sources share it: groups a, a and b take two.
  // They come from the shape numbers, as in `elements.group`.
  const groupIds = action.groupIds ?? [...groups].map((from) => ({ from, to: `group-${take('shapeId')}` }))
  // The copying has to come first, because the updates address the copies by their new ids.
  return [
    { ...action, identities, groupIds },
    ...sources.flatMap((source, index) => followUp(page.id, identities[index]!.id, source, take)),
  ]
}

/** The same edit with the names of everything new in it, from the participant's own numbers. */
export function withCarriedIdentities(
  actions: readonly VsdxAction[],
  pageAt: (index: number, pageId: number) => VsdxPage | undefined,
  take: TakeId,
): readonly VsdxAction[] {
  return actions.flatMap((action, index): readonly VsdxAction[] => {
    if (action.type === 'elements.group' && !action.groupId) return [{ ...action, groupId: `group-${take('shapeId')}` }]
    if (action.type !== 'elements.duplicate' && action.type !== 'elements.move-to-page') return [action]
    const page = pageAt(index, action.pageId)
    // Without its page the action goes on as it is, and no numbers are used up.
    if (!page) return [action]
    if (action.type === 'elements.duplicate') return duplicated(action, page, take)
    // A move within one page keeps its elements' names.
    if (action.pageId === action.targetPageId || action.identities) return [action]
    const identities = movingElements(page, action.elementIds).map((element) => ({
      elementId: element.id,
      ...identityOf(take),
    }))
    return [{ ...action, identities }]
  })
}
