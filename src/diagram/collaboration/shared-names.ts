/*
 * Rewrites the actions of one edit so that what they add carries numbers from a shared supply
 * instead of provisional ones. It takes two passes: identified goes over all actions first and
 * fills maps from former to new names, then referring goes over them in order and translates page,
 * element, comment and shape references through those maps. Duplicating and moving need names for
 * nested members too, so referring can turn one such action into several. Once the new names are
 * in use, settle releases the numbers that the edit claimed from GivenNumbers.
 */
import {
  movingElements,
  type VsdxAction,
  type VsdxActionOf,
  type VsdxComment,
  type VsdxElement,
  type VsdxPage,
} from '../model'

export type IdSpace = 'shapeId' | 'commentId' | 'pageId'
export type TakeId = (space: IdSpace) => number

type ActionOf<T extends VsdxAction['type']> = VsdxActionOf<T>
type Identity = Pick<VsdxElement, 'id' | 'sourceShapeId'>

export interface Renamed {
  readonly elements: Readonly<Record<string, string>>
  readonly pages: Readonly<Record<number, number>>
}

/**
 * Undefined for anything but a shape and for a shape without members, so that callers can leave
 * the children key out altogether.
 */
const membersOf = (element: VsdxElement) => (element.kind === 'shape' ? element.children : undefined)

/** The numbers that a drawing has of a space. */
export function idsInUse(pages: readonly VsdxPage[], space: IdSpace): readonly number[] {
  if (space === 'pageId') return pages.map(({ id }) => id)
  const withMembers = (element: VsdxElement): readonly VsdxElement[] => [
    element,
    ...(membersOf(element) ?? []).flatMap(withMembers),
  ]
  const elements = pages.flatMap((page) => page.elements.flatMap(withMembers))
  // Group ids are listed with shape ids because both take their numbers from the shapeId space.
  const ids =
    space === 'commentId'
      ? elements.flatMap(({ comments = [] }) => comments.map(({ id }) => id))
      : elements.flatMap(({ id, groupId = '' }) => [id, groupId])
  // Only the digits at the end count: "shape-7" and "group-7" both give 7. An id that does not end
  // in digits gives NaN, which stays in the result, so whoever looks for the highest number has to
  // skip it.
  return ids.map((id) => Number(/\d+$/.exec(id)?.[0]))
}

/** The numbers that this participant has given to new things, until they are in the drawing. */
export class GivenNumbers {
  /**
   * The space is part of the key, so shape 7 and comment 7 are open or closed independently.
   */
  private readonly open = new Set<string>()

  add(space: IdSpace, number: number): void {
    this.open.add(`${space} ${number}`)
  }

  has(space: IdSpace, number: number): boolean {
    return this.open.has(`${space} ${number}`)
  }

  delete(space: IdSpace, number: number): void {
    this.open.delete(`${space} ${number}`)
  }
}

/**
 * Names everything new in one edit from the participant's own numbers, so that it is called the same everywhere:
 * "shape-7" with the shape number -7, "group-8", "comment-9". What refers to it follows.
 */
export class SharedNames {
  /**
   * Former page id to new one. Element keys are built with the new id, so a page has to be entered
   * here before its elements are.
   */
  private readonly pages = new Map<number, number>()
  /** By page and former id, or former shape number. */
  private readonly elements = new Map<string, string>()
  /**
   * The values are the new negative shape numbers, which is what the ends of connectors are
   * translated with.
   */
  private readonly numbers = new Map<string, number>()
  /**
   * Kept without the page: the same former group id gets one new name throughout the edit.
   */
  private readonly groups = new Map<string, string>()
  private readonly comments = new Map<string, string>()
  private readonly used: (readonly [IdSpace, number])[] = []

  constructor(
    private readonly take: TakeId,
    private readonly given: GivenNumbers,
    private readonly drawing: readonly VsdxPage[],
  ) {}

  /** First for all actions of the edit: new things get their names. */
  identified(action: VsdxAction): VsdxAction {
    switch (action.type) {
      case 'page.add': {
        const { page } = action
        const id = this.claim('pageId', page.id)
        // Entered at once, so that later actions of the edit that add to this page by its former
        // id find the new one.
        this.pages.set(page.id, id)
        const elements = page.elements.map((element) => this.named(element, id))
        const { comments } = page
        return { ...action, page: { ...page, id, elements, ...(comments && { comments: this.commented(comments) }) } }
      }
      case 'element.add':
        return { ...action, element: this.named(action.element, this.pageOf(action)) }
      case 'image.insert':
        return { ...action, image: this.named(action.image, this.pageOf(action)) }
      case 'text-box.insert':
        return { ...action, textBox: this.named(action.textBox, this.pageOf(action)) }
      case 'comment.add':
        return { ...action, comment: this.commented([action.comment])[0]! }
      case 'elements.group':
        // A group without an id gets a placeholder from the size of the map. Naming it makes the
        // map grow, so the next one differs: "pending-group-0", then "pending-group-1".
        return { ...action, groupId: this.groupOf(action.groupId ?? `pending-group-${this.groups.size}`) }
      default:
        return action
    }
  }

  /** Then for each: it refers to new things by their names. Copies need the page as the actions before left it. */
  referring(action: VsdxAction, pageNow: (pageId: number) => VsdxPage | undefined): readonly VsdxAction[] {
    const given = action as VsdxAction & {
      readonly pageId?: number
      readonly targetPageId?: number
      readonly elementId?: string
      readonly elementIds?: readonly string[]
      readonly commentId?: string
    }
    // The page comes first, since elements are looked up under its new id. An action that names
    // elements must therefore also carry a pageId.
    const page = given.pageId === undefined ? undefined : this.pageIdOf(given.pageId)
    const { elementId, elementIds, commentId, targetPageId } = given
    const next = {
      ...given,
      ...(page !== undefined && { pageId: page }),
      ...(targetPageId !== undefined && { targetPageId: this.pageIdOf(targetPageId) }),
      ...(elementId !== undefined && { elementId: this.elementOf(page!, elementId) }),
      ...(elementIds && { elementIds: elementIds.map((id) => this.elementOf(page!, id)) }),
      ...(commentId !== undefined && { commentId: this.comments.get(commentId) ?? commentId }),
    } as VsdxAction
    // Works on next rather than action, so the page ids used below are already translated.
    switch (next.type) {
      case 'page.add': {
        // The elements got their own names in the first pass. Only now can connectors be linked,
        // since the shape that one holds on to may be added by a later action.
        const elements = next.page.elements.map((element) => this.linked(element, next.page.id))
        return [{ ...next, page: { ...this.onBackground(next.page), elements } }]
      }
      case 'page.update':
        return [{ ...next, changes: this.onBackground(next.changes) }]
      case 'element.add':
        return [{ ...next, element: this.linked(next.element, next.pageId) }]
      case 'image.insert':
        return [{ ...next, image: this.linked(next.image, next.pageId) }]
      case 'text-box.insert':
        return [{ ...next, textBox: this.linked(next.textBox, next.pageId) }]
      case 'element.update': {
        const changes = this.linked(next.changes as VsdxElement, next.pageId) as typeof next.changes
        // A group that got no new name in this edit is not in the map, and its id stays as it is.
        const group = changes.groupId && this.groups.get(changes.groupId)
        return [{ ...next, changes: { ...changes, ...(group && { groupId: group }) } }]
      }
      case 'elements.update':
        return [{ ...next, elements: next.elements.map((element) => this.updated(element, next.pageId)) }]
      case 'elements.duplicate':
        return this.duplicated(next, pageNow(next.pageId))
      case 'elements.move-to-page':
        return this.moved(next, pageNow(next.pageId))
      default:
        return [next]
    }
  }

  /** What everything new is called now, by the names that it came with. */
  get renamed(): Renamed {
    // Keys look like "3 shape-12"; cutting after the first space leaves the former id. Without the
    // page, equal former ids from two pages share one entry, and the later one stands. Moves add
    // entries during referring, so this is complete only after that pass.
    const elements = Object.fromEntries(Array.from(this.elements, ([key, id]) => [key.slice(key.indexOf(' ') + 1), id]))
    return { elements, pages: Object.fromEntries(this.pages) }
  }

  /** The names are in use now. */
  settle(): void {
    // Until this runs, a claimed number still counts as given. Afterwards claim no longer
    // recognises it and takes another. Numbers that came straight from take are not listed here.
    for (const [space, number] of this.used) this.given.delete(space, number)
  }

  private readonly pageOf = ({ pageId }: { readonly pageId: number }) => this.pageIdOf(pageId)
  /**
   * Ids that this edit did not rename come back unchanged, so existing things can go through the
   * same lookups.
   */
  private readonly pageIdOf = (id: number) => this.pages.get(id) ?? id
  private readonly elementOf = (page: number, id: string) => this.elements.get(`${page} ${id}`) ?? id

  /** Numbers that were given out for this stay; others were never this participant's. */
  private claim(space: IdSpace, number: number): number {
    if (!this.given.has(space, number)) return this.take(space)
    this.used.push([space, number])
    return number
  }

  /**
   * Id and shape number always come from one number, 12 giving "shape-12" and -12. Nothing is
   * entered in the maps, so callers do that where later actions need it.
   */
  private fresh(): Identity {
    const number = this.take('shapeId')
    return { id: `shape-${number}`, sourceShapeId: -number }
  }

  private named<E extends VsdxElement>(element: E, page: number): E {
    const { clientId: _, groupId, comments, ...rest } = element
    // Id and shape number must agree and the number must still be open: "shape-7" with -7 keeps 7
    // if it was given. A shape number of 4 would need the id "shape--4", so "shape-4" with 4 gets
    // a new number.
    const isNamed =
      element.id === `shape-${-element.sourceShapeId}` && this.given.has('shapeId', -element.sourceShapeId)
    const number = isNamed ? this.claim('shapeId', -element.sourceShapeId) : this.take('shapeId')
    this.elements.set(`${page} ${element.id}`, `shape-${number}`)
    this.numbers.set(`${page} ${element.sourceShapeId}`, -number)
    const children = membersOf(element)?.map((child) => this.named(child, page))
    return {
      ...rest,
      id: `shape-${number}`,
      sourceShapeId: -number,
      ...(groupId !== undefined && { groupId: this.isGroup(page, groupId) ? groupId : this.groupOf(groupId) }),
      ...(comments && { comments: this.commented(comments) }),
      ...(children && { children }),
    } as E
  }

  /**
   * Joining a group that the drawing already has on that page keeps its id, while an unknown one
   * is renamed. Only the top level of the page is searched, and a page that the drawing lacks has
   * no groups.
   */
  private isGroup(page: number, groupId: string): boolean {
    return this.drawing.find(({ id }) => id === page)?.elements.some((element) => element.groupId === groupId) === true
  }

  private groupOf(group: string): string {
    // The number comes from the shape space, and the first answer is remembered so that all
    // members end up in the same group.
    const known = this.groups.get(group) ?? `group-${this.take('shapeId')}`
    this.groups.set(group, known)
    return known
  }

  private commented(comments: readonly VsdxComment[]): VsdxComment[] {
    // All ids are entered before any comment is rewritten, so a reply finds its parent even if it
    // stands before it in the list.
    for (const { id } of comments) {
      // Any other form of id gives NaN, for which claim takes a new number.
      const number = Number(/^comment-(\d+)$/.exec(id)?.[1] ?? Number.NaN)
      this.comments.set(id, `comment-${this.claim('commentId', number)}`)
    }
    return comments.map((comment) => {
      const { id, parentId } = comment
      const parent = parentId !== undefined && (this.comments.get(parentId) ?? parentId)
      return { ...comment, id: this.comments.get(id)!, ...(parent && { parentId: parent }) }
    })
  }

  private onBackground<T extends { readonly backgroundPageId?: number }>(page: T): T {
    const { backgroundPageId } = page
    return backgroundPageId === undefined ? page : { ...page, backgroundPageId: this.pageIdOf(backgroundPageId) }
  }

  /** Connectors hold on to the same shapes as before, links lead to the same pages. */
  private linked<E extends VsdxElement>(element: E, page: number): E {
    const { fromShapeId, toShapeId, children, hyperlink } = element as Partial<
      Record<'fromShapeId' | 'toShapeId', number>
    > & { readonly children?: readonly VsdxElement[]; readonly hyperlink?: VsdxElement['hyperlink'] }
    // Numbers of shapes that were there before are not in the map and stay, so a new connector can
    // hold on to an existing shape.
    const numberOf = (number: number) => this.numbers.get(`${page} ${number}`) ?? number
    const target = hyperlink?.targetPageId
    return {
      ...element,
      ...(fromShapeId !== undefined && { fromShapeId: numberOf(fromShapeId) }),
      ...(toShapeId !== undefined && { toShapeId: numberOf(toShapeId) }),
      ...(target !== undefined && { hyperlink: { ...hyperlink, targetPageId: this.pageIdOf(target) } }),
      ...(children && { children: children.map((child) => this.linked(child, page)) }),
    }
  }

  /**
   * The elements come whole and may have been added earlier in the same edit, so their own id and
   * number are translated as well as what they refer to.
   */
  private updated(element: VsdxElement, page: number): VsdxElement {
    const sourceShapeId = this.numbers.get(`${page} ${element.sourceShapeId}`) ?? element.sourceShapeId
    return this.linked({ ...element, id: this.elementOf(page, element.id), sourceShapeId }, page)
  }

  private duplicated(action: ActionOf<'elements.duplicate'>, page: VsdxPage | undefined): readonly VsdxAction[] {
    const sources = action.elementIds.map((id) => page?.elements.find((element) => element.id === id))
    // If one source is missing from the top level of the page, the action passes unchanged, before
    // any number has been taken.
    if (sources.includes(undefined)) return [action]
    const found = sources as readonly VsdxElement[]
    const identities = found.map(() => this.fresh())
    // One new group for each former one, not for each element: two sources in "group-8" and one
    // without a group give a single pair of from and to.
    const groups = new Set(found.flatMap(({ groupId }) => groupId ?? []))
    const groupIds = Array.from(groups, (from) => ({ from, to: `group-${this.take('shapeId')}` }))
    const contents = this.contents(found, identities, action.pageId, true)
    // The contents follow the copying, because they address the copies by ids that exist only
    // after it.
    return [{ ...action, identities, groupIds }, ...contents]
  }

  private moved(action: ActionOf<'elements.move-to-page'>, page: VsdxPage | undefined): readonly VsdxAction[] {
    const { pageId, targetPageId } = action
    if (!page || pageId === targetPageId) return [action]
    const moving = movingElements(page, action.elementIds)
    // Follows the elements that movingElements returns, not the ids in the action, so each
    // identity carries the id that it belongs to.
    const identities = moving.map((element) => ({ elementId: element.id, ...this.fresh() }))
    // Lets later actions of the edit find the element on the target page by its former id.
    for (const { elementId, id } of identities) this.elements.set(`${targetPageId} ${elementId}`, id)
    return [{ ...action, identities }, ...this.contents(moving, identities, targetPageId, false)]
  }

  /** Copying only names the copies themselves: what is in them gets its names by actions of its own. */
  private contents(
    sources: readonly VsdxElement[],
    identities: readonly Identity[],
    pageId: number,
    isCopy: boolean,
  ): readonly VsdxAction[] {
    // Former to new shape numbers, starting with the sources themselves; renamed adds their
    // members at every depth.
    const numbers = new Map(
      sources.map(({ sourceShapeId }, index) => [sourceShapeId, identities[index]!.sourceShapeId]),
    )
    const renamed = (element: VsdxElement): VsdxElement => {
      const { clientId: _, ...rest } = element
      const identity = this.fresh()
      numbers.set(element.sourceShapeId, identity.sourceShapeId)
      const children = membersOf(element)?.map(renamed)
      // Only copies need new comment ids. When moving, the comments stay as they are in rest.
      const comments = isCopy && element.comments && this.commented(element.comments)
      return { ...rest, ...identity, ...(comments && { comments }), ...(children && { children }) } as VsdxElement
    }
    // Every source is renamed before any connector is reglued, since a connector in one source may
    // hold on to a member of a later one.
    const fresh = sources.map((source) => ({
      children: membersOf(source)?.map(renamed),
      comments: isCopy && source.comments?.length ? this.commented(source.comments) : undefined,
    }))
    return fresh.flatMap(({ children, comments }, index): readonly VsdxAction[] => {
      // Sources with neither members nor comments to name need no action of their own.
      if (!children?.length && !comments) return []
      const changes = {
        ...(children && { children: children.map((child) => reglued(child, numbers, isCopy)) }),
        ...(comments && { comments }),
      }
      return [{ type: 'element.update', pageId, elementId: identities[index]!.id, changes } as VsdxAction]
    })
  }
}

/** In a copy, ends that held on to something outside of it are free. */
function reglued(element: VsdxElement, numbers: ReadonlyMap<number, number>, isCopy: boolean): VsdxElement {
  if (element.kind === 'shape' && element.children) {
    return { ...element, children: element.children.map((child) => reglued(child, numbers, isCopy)) }
  }
  if (element.kind !== 'connector') return element
  // A shallow copy, so that removing fields below leaves the element of the page untouched.
  const next: Record<string, unknown> = { ...element }
  for (const end of ['from', 'to'] as const) {
    const shape = element[`${end}ShapeId`]
    const copy = shape === undefined ? undefined : numbers.get(shape)
    // With 4 now called -20, a connector from 4 to 9 starts at -20. In a copy its end at 9 is
    // freed; in a move it still names 9.
    if (copy !== undefined) next[`${end}ShapeId`] = copy
    else if (isCopy) {
      // All four fields go together, so that no connection site or position is left without its
      // shape.
      for (const name of ['ShapeId', 'ConnectionSite', 'ConnectionPosition', 'ConnectionPointIndex'])
        delete next[end + name]
    }
  }
  return next as unknown as VsdxElement
}
