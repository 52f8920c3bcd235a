/*
 * Carries out a list of edit actions on the pages of a drawing and then repairs what depends on
 * them. Each action is checked and given to its handler, which changes a shared draft. After the
 * last one, the touched pages have their connectors routed again and their labels placed, bus
 * lines follow, and the draft is turned into new pages and a result. Elements are replaced and not
 * changed in place, so much of the code tells by object identity whether something is new. That
 * makes it essential to return the same object where nothing changed.
 */
import {
  boxOf,
  gluedShape,
  isMadeGroup,
  pageUpdateFields,
  type Point,
  validateVsdxAction,
  type VsdxAction,
  type VsdxActionOf,
  type VsdxActionType,
  type VsdxComment,
  type VsdxConnector,
  type VsdxElement,
  type VsdxPage,
  type VsdxShape,
  type VsdxTextFormat,
  type VsdxTransactionResult,
  vsdxDeepEqual,
  vsdxLooksEqual,
  shiftElement,
} from '@/diagram/model'
import { KernelFailure, kernelErrorRecord } from '@/kernels/frame'
import type { ThemedPages } from '../read/themed-pages'
import { alignElements, arrangeElements, flipElements, rotateElements, spaceElements } from './arrange'
import { REPLACED_FIELDS } from '../element-fields'
import { followChanges, merged, PAINTS, withReadableLabel } from './changes'
import { duplicateElements, moveToPage, noteSource, removeElements } from './copies'
import { type Counters, DrawingDraft, type PageDraft } from './draft'
import { labelsOnGround } from './label-grounds'
import { beneathLabels, isStruckThrough, withFreeLabel } from './labels'
import { isObstacle, type Moves, movesOf, onlyNewShape, pastMovedShapes, routeConnector } from './route'
import { followPages } from './shown-fields'
import { takeApart } from './taken-apart'

/** What the drawing's own masters give to shapes that name one. */
export type MasterLook = (masterId: number) => Partial<VsdxShape> | undefined

export interface Applied {
  readonly pages: readonly VsdxPage[]
  /**
   * The numbers from which the next call has to go on, so that it gives out no identity twice.
   */
  readonly counters: Counters
  readonly result: VsdxTransactionResult
  /** For each copy, what it was made from: "page/element". */
  readonly copies: ReadonlyMap<string, string>
}

export interface ApplyContext {
  readonly counters: Counters
  readonly revision: number
  /**
   * If set, actions must bring their own identities: an element without id or number, or a group
   * without groupId, is refused instead of being given a new one.
   */
  readonly isCarried: boolean
  /** The pages as the file has them. */
  readonly file: readonly VsdxPage[]
  /**
   * Asked for new shapes that name a master and have neither geometry nor path of their own.
   */
  readonly masterLook: MasterLook
  /** How texts look that have no format of their own. */
  readonly plainText: () => VsdxTextFormat | undefined
  readonly themed: Pick<ThemedPages, 'repaint'>
  /** A shape of the file in another size, laid out by its own formulas where it has some. */
  readonly resized: (pageId: number, before: VsdxShape, after: VsdxShape) => VsdxShape
  /** An element of the file after texts in it changed, with the boxes that the file fits to them. */
  readonly worded: (pageId: number, before: VsdxElement, after: VsdxElement) => VsdxElement
  /** A painted group of the file, or a copy of one, with the colours that its members guard. `given` is what was asked for. */
  readonly guarded: (pageId: number, before: VsdxShape, given: VsdxShape, after: VsdxShape) => VsdxShape
  /** Bus lines that have to follow the shapes which they reach. */
  readonly buses: (
    pageId: number,
    before: readonly VsdxElement[],
    after: readonly VsdxElement[],
  ) => readonly VsdxShape[]
}

/** Carries out the actions one after another. The first that fails undoes them all. */
export function applyActions(pages: readonly VsdxPage[], actions: readonly unknown[], context: ApplyContext): Applied {
  // The handlers work on this draft and the caller receives pages only from finish, so an error on
  // the way leaves the caller with the pages it had.
  const draft = new DrawingDraft(pages, context.counters, context.isCarried)
  // A pass of its own ahead of the first handler, so that what a later action names is known
  // before an earlier one asks for a new identity.
  for (const action of actions) draft.noteTaken(action)
  for (const [actionIndex, action] of actions.entries()) {
    try {
      checkAction(action)
      // The cast is needed because TypeScript can't tie the type of the looked-up handler to that
      // of the action. checkAction has to come first, as it is what makes the lookup by type
      // valid.
      const run = handlers[action.type] as (draft: DrawingDraft, action: VsdxAction, context: ApplyContext) => void
      run(draft, action, context)
    } catch (cause) {
      // Code, message and details of the failure are kept, and the position of the action is
      // added. The action itself may be null here, as the check may be what failed.
      const { code, message, details } = kernelErrorRecord(cause)
      const actionType = (action as Partial<VsdxAction> | null)?.type
      throw new KernelFailure(code, message, { ...details, actionIndex, actionType }, { cause })
    }
  }
  // Runs once after the last action and not after each one, so lines are routed for the final
  // places of their shapes. The order matters: labels need the lines as routed, and buses are
  // worked out from the elements that result from both.
  for (const page of draft.touched) {
    routeConnectors(page)
    groundLabels(page)
    const { before } = page
    // A page without a former state has nothing to compare with, so its buses stay as they were
    // given.
    if (before) for (const bus of context.buses(before.id, before.elements, page.elements)) page.set(bus)
  }
  followPages(draft, pages, context.worded)
  const { pages: next, result } = draft.finish(context.revision)
  // Only new elements, and names given by callers, can clash.
  const mayClash = result.createdIds.length > 0 || actions.some(givesClientId)
  // Pages that are still the same objects as before are skipped, which spares large drawings the
  // check.
  if (mayClash) for (const page of next) if (!pages.includes(page)) checkIdentities(page)
  return { pages: next, result, counters: { shape: draft.shape, comment: draft.comment }, copies: draft.copies }
}

function givesClientId(action: unknown): boolean {
  const { changes, elements = [] } = action as { changes?: object; elements?: readonly object[] }
  // Looks for the key and not for a value, so a clientId that is set to undefined leads to the
  // check too.
  return [changes ?? {}, ...elements].some((fields) => 'clientId' in fields)
}

/**
 * Turns whatever the validator throws into a KernelFailure with the code InvalidAction, so that
 * callers see one kind of error. The cause stays attached.
 */
function checkAction(action: unknown): asserts action is VsdxAction {
  try {
    validateVsdxAction(action)
  } catch (cause) {
    throw new KernelFailure('InvalidAction', (cause as Error).message, undefined, { cause })
  }
}

/**
 * Compares the elements that stand directly on the page; members of groups aren't looked into.
 * Both maps keep the id of the first holder, for the message. Elements with an empty or absent
 * clientId may be as many as they like.
 */
function checkIdentities(page: VsdxPage): void {
  const numbers = new Map<number, string>()
  const clients = new Map<string, string>()
  for (const { id, sourceShapeId, clientId } of page.elements) {
    const twin = numbers.get(sourceShapeId)
    if (twin !== undefined) {
      throw new KernelFailure(
        'DuplicateId',
        `VSDX page ${page.id} has two elements with sourceShapeId ${sourceShapeId}: ${twin} and ${id}`,
      )
    }
    numbers.set(sourceShapeId, id)
    if (!clientId) continue
    const namesake = clients.get(clientId)
    if (namesake !== undefined) {
      throw new KernelFailure(
        'DuplicateId',
        `VSDX page ${page.id} has two elements with clientId ${clientId}: ${namesake} and ${id}`,
      )
    }
    clients.set(clientId, id)
  }
}

/**
 * A mapped type over all action types: a new type of action doesn't compile until it has a handler
 * here.
 */
type Handlers = {
  readonly [T in VsdxActionType]: (draft: DrawingDraft, action: VsdxActionOf<T>, context: ApplyContext) => void
}

const handlers: Handlers = {
  'element.add'(draft, { pageId, element, copyOf }, context) {
    const { id } = addElement(draft, pageId, element, context)
    // Kept as "page/element" on both sides, with the copy as the key.
    if (copyOf) draft.copies.set(`${pageId}/${id}`, `${copyOf.pageId}/${copyOf.elementId}`)
  },
  'image.insert': (draft, { pageId, image }, context) => void addElement(draft, pageId, image, context),
  'text-box.insert': (draft, { pageId, textBox }, context) => void addElement(draft, pageId, textBox, context),

  'element.update'(draft, { pageId, elementId, changes, unset = [] }, context) {
    const page = draft.page(pageId)
    const before = page.get(elementId)
    if (before.kind === 'image' && changes.text)
      throw new KernelFailure('InvalidAction', `${elementId} is a picture and holds no text.`, { path: 'changes.text' })
    const after = merged(before, changes, unset)
    // Whoever names the way of a line wants this one, also where it had it before.
    noteLine(page, before, after, 'path' in changes)
    // Fields that are unset count as changed too. followed comes before laidOut, since a new
    // layout has to start from the element with its dependent fields already adapted.
    const changed = new Set([...Object.keys(changes), ...unset])
    page.set(laidOut(pageId, before, followed(pageId, before, after, changed, context), changed, context))
    for (const comment of after.comments ?? []) draft.noteComment(comment.id)
  },

  'elements.update'(draft, { pageId, elements }, context) {
    const page = draft.page(pageId)
    // The kind and the number are taken out, so a record can't turn an element into another kind
    // or give it another number.
    for (const { id, kind: _kind, sourceShapeId: _number, ...given } of elements) {
      const before = page.get(id)
      // These fields are replaced as a whole: if the record lacks one, it is removed from the
      // element and doesn't keep its old value.
      const gone = REPLACED_FIELDS.filter((name) => !(name in given))
      const after = merged(before, given, gone)
      noteLine(page, before, after)
      // Compares by identity, so an array that was built anew counts as changed even if its
      // contents are equal.
      const changed = new Set(Object.keys({ ...before, ...after }).filter((name) => differ(before, after, [name])))
      // Whole records say again what stays as it is.
      const said = [...Object.keys(given), ...gone].filter((name) => changed.has(name) || !isPaint(name))
      const next = followed(pageId, before, after, new Set(said), context)
      page.set(laidOut(pageId, before, next, changed, context))
    }
  },

  'elements.delete'(draft, { pageId, elementIds }) {
    draft.page(pageId).named(elementIds)
    removeElements(draft, pageId, new Set(elementIds))
  },
  'elements.move': (draft, { pageId, elementIds, dx, dy }) =>
    draft.page(pageId).update(elementIds, (element) => shiftElement(element, dx, dy)),
  'elements.align': (draft, action) => alignElements(draft.page(action.pageId), action),
  'elements.arrange'(draft, { pageId, elementIds, mode }) {
    arrangeElements(draft.page(pageId), elementIds, mode)
    draft.noteOrder(elementIds)
  },
  'elements.rotate': (draft, action) => rotateElements(draft.page(action.pageId), action),
  'elements.flip': (draft, action) => flipElements(draft.page(action.pageId), action),
  'elements.space': (draft, { pageId, elementIds, axis, spacing }) =>
    spaceElements(draft.page(pageId), elementIds, axis, spacing),
  'elements.group'(draft, { pageId, elementIds, groupId }) {
    const page = draft.page(pageId)
    page.named(elementIds)
    // Checked before newGroup, since a carried action may not take a number from the draft.
    if (!groupId && draft.isCarried) throw new KernelFailure('InvalidAction', 'The action carries no group.')
    const group = groupId ?? draft.newGroup()
    page.update(elementIds, (element) => ({ ...element, groupId: group }))
  },
  'elements.ungroup'(draft, { pageId, elementIds }) {
    const page = draft.page(pageId)
    for (const element of page.named(elementIds)) {
      // One level goes at a time. A made group that also has a groupId loses just that at first;
      // another ungroup then takes the group itself apart.
      if (element.groupId === undefined && isMadeGroup(element)) takeApart(page, element)
      else page.set(merged(element, {}, ['groupId']))
    }
  },
  'elements.duplicate': duplicateElements,
  'elements.move-to-page': moveToPage,

  'shape-data.set'(draft, { pageId, elementId, field }, context) {
    const page = draft.page(pageId)
    const shape = shapeOf(page, elementId)
    // A field with the same name is replaced as a whole, the others stay.
    const next = { ...shape, shapeData: { ...shape.shapeData, [field.name]: field } }
    // The name shapeData makes laidOut ask for the texts again, as they may show such fields.
    const changed = new Set(['shapeData'])
    page.set(laidOut(pageId, shape, followChanges(shape, next, changed), changed, context))
  },
  'shape-data.remove'(draft, { pageId, elementId, fieldName }) {
    const page = draft.page(pageId)
    const shape = shapeOf(page, elementId)
    const shapeData = merged(shape.shapeData ?? {}, {}, [fieldName])
    // When the last field goes, shapeData goes as well, so that no empty record is left.
    page.set(Object.keys(shapeData).length ? { ...shape, shapeData } : merged(shape, {}, ['shapeData']))
  },

  'comment.add'(draft, { pageId, elementId, comment }) {
    draft.noteComment(comment.id)
    changeComments(draft.page(pageId), elementId, (comments) => [...comments, comment])
  },
  'comment.update'(draft, { pageId, elementId, commentId, changes, unset }) {
    const page = draft.page(pageId)
    // The owner may be undefined, which changeComments takes as the page itself.
    changeComments(page, commentOwner(page, elementId, commentId), (comments) =>
      comments.map((comment) => (comment.id === commentId ? merged(comment, changes, unset) : comment)),
    )
  },
  'comment.delete'(draft, { pageId, elementId, commentId }) {
    const page = draft.page(pageId)
    changeComments(page, commentOwner(page, elementId, commentId), (comments) => {
      // Grows while the list is walked once, which relies on replies standing behind what they
      // reply to. With c1, c2 replying to c1 and c3 replying to c2, deleting c1 adds c2 and then
      // c3.
      const gone = new Set([commentId])
      // Replies follow what they reply to.
      for (const { id, parentId } of comments) if (parentId !== undefined && gone.has(parentId)) gone.add(id)
      return comments.filter(({ id }) => !gone.has(id))
    })
  },

  'hyperlink.set'(draft, { pageId, elementId, hyperlink }) {
    const page = draft.page(pageId)
    page.set(merged(page.get(elementId), { hyperlink }))
  },

  'page.add'(draft, { page, index = draft.order.length }) {
    if (!Number.isInteger(page.id) || page.id < 0) {
      throw new KernelFailure('InvalidAction', 'A page needs a number of 0 or more.')
    }
    // Has to come before addPage, or the new page could be found as the source of its own
    // elements.
    noteCopiedElements(draft, page)
    const named = { ...page, name: draft.freePageName(page) }
    // Keeps the index within the list: with three pages, 7 becomes 3 and -2 becomes 0.
    draft.addPage(named, Math.max(0, Math.min(index, draft.order.length)))
  },
  'page.update'(draft, { pageId, changes, unset = [] }, { themed }) {
    // One field that isn't allowed refuses the whole action, before anything on the page is
    // changed.
    const other = [...Object.keys(changes), ...unset].find((name) => !(pageUpdateFields as string[]).includes(name))
    if (other)
      throw new KernelFailure('InvalidAction', `page.update cannot change ${other}`, { path: `changes.${other}` })
    const page = draft.page(pageId)
    // The former theme is needed after the fields were merged, because repaint compares it with
    // the new one.
    const { theme } = page.fields
    page.fields = merged(page.fields, changes, unset)
    if (changes.name) page.fields = { ...page.fields, name: draft.freePageName(page.fields) }
    page.elements = [...themed.repaint(pageId, page.elements, theme, page.fields.theme)]
  },
  'page.move'(draft, { pageId, index }) {
    draft.page(pageId)
    // The index counts in the list without the page. Moving page 1 of [1, 2, 3] to index 2 leaves
    // [2, 3] and gives [2, 3, 1].
    const rest = draft.order.filter((id) => id !== pageId)
    rest.splice(Math.min(index, rest.length), 0, pageId)
    draft.order = rest
  },
  'page.delete'(draft, { pageId }) {
    draft.page(pageId)
    // Tested before anything is removed, since a drawing keeps at least one page.
    if (draft.order.length === 1) throw new KernelFailure('InvalidAction', 'The last page cannot be deleted.')
    draft.removePage(pageId)
    forgetPage(draft, pageId)
  },
}

const isPaint = (name: string) => (PAINTS as readonly string[]).includes(name)

/**
 * Adapts the fields that depend on the changed ones. Groups whose members came out different take
 * one more step if paint or children were asked for: guarded gets the element as requested next to
 * the adapted one, to tell what was wanted from what merely followed.
 */
function followed(
  pageId: number,
  before: VsdxElement,
  given: VsdxElement,
  changed: ReadonlySet<string>,
  { guarded }: ApplyContext,
): VsdxElement {
  const after = followChanges(before, given, changed)
  if (before.kind !== 'shape' || given.kind !== 'shape' || after.kind !== 'shape') return after
  const isPainted = after.children && after.children !== before.children
  return isPainted && [...changed].some((name) => isPaint(name) || name === 'children')
    ? guarded(pageId, before, given, after)
    : after
}

/**
 * Chooses who lays the shape out anew. A new width alone goes to resized; a new width together
 * with a geometry stays as given, because the caller has laid it out already. With the size
 * unchanged, a new text goes to worded, and a new x changes nothing further.
 */
function laidOut(
  pageId: number,
  before: VsdxElement,
  after: VsdxElement,
  changed: ReadonlySet<string>,
  { resized, worded }: ApplyContext,
): VsdxElement {
  if (before.kind !== 'shape' || after.kind !== 'shape') return after
  const hasLayout = ['geometry', 'path', 'children', 'textMargins', 'rotation'].some((name) => changed.has(name))
  const isResized = before.width !== after.width || before.height !== after.height
  if (isResized) return hasLayout ? after : resized(pageId, before, after)
  const hasText = ['text', 'textRuns', 'textFormat', 'children', 'shapeData'].some((name) => changed.has(name))
  return hasText ? worded(pageId, before, after) : after
}

/** The elements of a copied page come from the page that it was copied from. */
function noteCopiedElements(draft: DrawingDraft, page: VsdxPage): void {
  if (!page.elements.length) return
  for (const { id } of draft.current()) {
    const known = new Map(draft.elementsOf(id).map((element) => [element.id, element]))
    for (const element of page.elements) {
      const twin = known.get(element.id)
      // An equal id isn't enough: the element must also have equal contents, otherwise it isn't
      // taken for a copy. If several pages match, the last one wins.
      if (twin && vsdxDeepEqual(twin, element)) draft.copies.set(`${page.id}/${element.id}`, `${id}/${element.id}`)
    }
  }
}

/**
 * Marks a line whose way was given by the caller, and routed then leaves it alone. With isNamed, a
 * path that equals the old one counts as well; without it, the path must differ.
 */
function noteLine(page: PageDraft, before: VsdxElement, after: VsdxElement, isNamed = false): void {
  if (after.kind !== 'connector' || before.kind !== 'connector') return
  if (after.path && (isNamed || after.path !== before.path)) page.drawn.add(after.id)
}

/**
 * Completes a new element step by step and adds it to the page. Identity comes first, then the
 * look of the master, then the text format, and the background of a label last, as that works on
 * the finished text.
 */
function addElement(
  draft: DrawingDraft,
  pageId: number,
  given: VsdxElement,
  { file, masterLook, plainText }: ApplyContext,
): VsdxElement {
  const page = draft.page(pageId)
  if ((!given.id || given.sourceShapeId === undefined) && draft.isCarried) {
    throw new KernelFailure('InvalidAction', 'The action carries no identity.')
  }
  const made = given.id && given.sourceShapeId !== undefined ? undefined : draft.newIdentity()
  // Given fields win over made ones, so an element that brings an id but no number keeps its id.
  const named = made ? { ...made, ...given } : given
  // New shapes take the look of the master that they name.
  const look =
    named.kind === 'shape' && named.masterId !== undefined && !named.geometry && !named.path
      ? masterLook(named.masterId)
      : undefined
  const fitted = look ? fittedLook(named as VsdxShape, look) : named
  const worded = withPlainText(fitted, plainText)
  const element =
    worded.kind === 'connector' && worded.textBackground === undefined ? withReadableLabel(worded) : worded
  // Numbers are noted before the element is added, so that identities made later stay clear of
  // them.
  draft.noteNumbers(element)
  noteSource(draft, file, pageId, element)
  page.add(element)
  return element
}

/** Letters without a size, for instance of a new shape or from a web page, look as the file has them where they say nothing. */
function withPlainText(element: VsdxElement, plainText: ApplyContext['plainText']): VsdxElement {
  if (element.kind === 'image') return element
  const { textFormat, textRuns } = element
  const formats = textRuns ? textRuns.map(({ format }) => format) : [textFormat]
  // A size in one run is enough to leave the whole text alone. The format is asked for only when
  // no run has one.
  const plain = formats.every((format) => format?.fontSizePt === undefined) ? plainText() : undefined
  if (!plain) return element
  // The plain format stands first in the spread, so what a run says itself wins, such as its
  // colour.
  return textRuns
    ? { ...element, textRuns: textRuns.map((run) => ({ ...run, format: { ...plain, ...run.format } })) }
    : { ...element, textFormat: { ...plain, ...textFormat } }
}

/**
 * Copies outline, members and connection points from the master where the shape has none. The
 * other fields of the look aren't copied; its width and height serve to measure the members.
 */
function fittedLook(
  shape: VsdxShape,
  { children, geometry, connectionPoints, ...look }: Partial<VsdxShape>,
): VsdxShape {
  // The box in which the members were drawn. If the master is 2 by 1 and the shape 4 by 1, the
  // members are stretched from a width of 2 to one of 4. A look without a size is taken to fit
  // already.
  const box = { x: 0, y: 0, width: look.width ?? shape.width, height: look.height ?? shape.height }
  const members = children && followMembers(children, box, shape)
  return {
    ...shape,
    ...(geometry && { geometry }),
    ...(members && !shape.children && { children: members }),
    ...(connectionPoints && !shape.connectionPoints && { connectionPoints }),
  }
}

function followMembers(
  children: readonly VsdxElement[],
  from: Pick<VsdxShape, 'x' | 'y' | 'width' | 'height'>,
  to: VsdxShape,
) {
  // Pretends to be a group in the box of the master that is then brought to the box of the shape.
  // followChanges thereby treats the members as it does when a group is moved and resized.
  const group = { ...to, ...from, children }
  const stretched = followChanges(group, { ...group, x: to.x, y: to.y, width: to.width, height: to.height }, new Set())
  return (stretched as VsdxShape).children
}

/**
 * Connectors and pictures are refused here, so callers can read shapeData without asking for the
 * kind again.
 */
function shapeOf(page: PageDraft, elementId: string): VsdxShape {
  const element = page.get(elementId)
  if (element.kind !== 'shape') {
    throw new KernelFailure('InvalidAction', `${elementId} is no shape and holds no data.`, { path: 'elementId' })
  }
  return element
}

type ChangeComments = (comments: readonly VsdxComment[]) => readonly VsdxComment[]

/**
 * Works for pages and elements alike; an undefined elementId means the page. When no comment is
 * left, the field is removed and not kept as an empty list.
 */
function changeComments(page: PageDraft, elementId: string | undefined, change: ChangeComments): void {
  const owner = elementId === undefined ? page.fields : page.get(elementId)
  const comments = change(owner.comments ?? [])
  const next = comments.length ? { ...owner, comments } : merged(owner, {}, ['comments'])
  if (elementId === undefined) page.fields = next as VsdxPage
  else page.set(next as VsdxElement)
}

/** Who has the comment: the one that is named, else the page, else one of its elements. */
function commentOwner(page: PageDraft, elementId: string | undefined, commentId: string): string | undefined {
  const holds = ({ comments }: { readonly comments?: readonly VsdxComment[] }) =>
    comments?.some(({ id }) => id === commentId) ?? false
  // A named element that doesn't hold the comment isn't an error yet: the search goes on with the
  // page and its elements.
  if (elementId !== undefined && holds(page.get(elementId))) return elementId
  if (holds(page.fields)) return undefined
  const owner = page.elements.find(holds)
  if (!owner) throw new KernelFailure('UnknownComment', `Unknown VSDX comment ${commentId}`)
  return owner.id
}

/** The number may be given again, so nothing may keep naming the page. */
function forgetPage(draft: DrawingDraft, pageId: number): void {
  // Goes over the pages as they stand and asks for the draft of a page only where something has to
  // change, so the others are merely read.
  for (const { id, backgroundPageId } of draft.current()) {
    if (backgroundPageId === pageId) {
      const page = draft.page(id)
      page.fields = merged(page.fields, {}, ['backgroundPageId'])
    }
    const linked = draft.elementsOf(id).filter(({ hyperlink }) => hyperlink?.targetPageId === pageId)
    // The whole hyperlink goes, not just its page number, as it has no target any more.
    for (const element of linked) draft.page(id).set(merged(element, {}, ['hyperlink']))
  }
}

/**
 * Endings of field names. With "from" and "to" in front they give fromShapeId, toConnectionSite
 * and so on.
 */
const GLUE = ['ShapeId', 'ConnectionSite', 'ConnectionPosition', 'ConnectionPointIndex']
const WAY = ['x', 'y', 'width', 'height', 'connectorType', 'routeMode', 'routePoints']
/**
 * Seven fields of the way itself and four for each end, 15 in all. The path isn't among them,
 * since it results from these.
 */
const ROUTE_FIELDS = [...WAY, ...GLUE.flatMap((name) => [`from${name}`, `to${name}`])]
/**
 * What decides where a line meets a shape. A change of anything else, such as a text, leaves the
 * lines as they are.
 */
const HOLD_FIELDS = ['x', 'y', 'width', 'height', 'rotation', 'connectionPoints']

const differ = (a: object, b: object, names: readonly string[]) =>
  names.some((name) => (a as Record<string, unknown>)[name] !== (b as Record<string, unknown>)[name])

/**
 * Keyed by the array of members, which is replaced when a member changes. An answer thus stays
 * right for its array and goes away together with it.
 */
const groupsWithGlue = new WeakMap<readonly VsdxElement[], boolean>()

/**
 * Groups count as glued if a connector at some depth inside them is. The recursion runs through
 * hasGlue, which remembers its answers.
 */
const isGlued = (element: VsdxElement): boolean =>
  element.kind === 'connector'
    ? element.fromShapeId !== undefined || element.toShapeId !== undefined
    : element.kind === 'shape' && hasGlue(element.children)

function hasGlue(members: readonly VsdxElement[] | undefined): boolean {
  if (!members) return false
  let answer = groupsWithGlue.get(members)
  if (answer === undefined) groupsWithGlue.set(members, (answer = members.some(isGlued)))
  return answer
}

/** Where connectors find what they hold on to. */
interface Surroundings {
  all(): readonly VsdxElement[]
  /** Whether a line has found its way already, or needn't look for one. */
  isSettled(line: VsdxConnector): boolean
  /** The element as it was. */
  before(shape: VsdxElement): VsdxElement | undefined
  shapeOf(id: number | undefined): VsdxElement | undefined
  hasMoved(shape: VsdxElement): boolean
}

/**
 * Answers questions about one level of elements, either a page or the members of a group. What
 * isn't found on this level is asked of outside, so a line in a group can hold on to a shape
 * beyond it.
 */
function surroundings(
  elements: readonly VsdxElement[],
  known: ReadonlyMap<string, VsdxElement>,
  outside?: Surroundings,
): Surroundings {
  const moved = new Map<VsdxElement, boolean>()
  // Built once, so it doesn't see elements that are replaced later. Whoever needs their new places
  // has to ask for new surroundings, as followLines does in each round.
  const byNumber = new Map(elements.map((element) => [element.sourceShapeId, element]))
  const around: Surroundings = {
    all: () => elements,
    isSettled(line) {
      const ends = [line.fromShapeId, line.toShapeId].map((id) => around.shapeOf(id))
      // A line that is no longer the known object is new or has been changed, so it counts as
      // settled. One that is still the old object is unsettled as long as a shape at one of its
      // ends has moved.
      return known.get(line.id) !== line || !ends.some((shape) => shape && around.hasMoved(shape))
    },
    before: (shape) =>
      byNumber.get(shape.sourceShapeId) === shape
        ? known.get(shape.id)
        : (outside?.before(shape) ?? known.get(shape.id)),
    // The own level comes first, then what gluedShape finds within its elements, and the outside
    // last.
    shapeOf: (id) =>
      id === undefined ? undefined : (byNumber.get(id) ?? gluedShape(elements, id) ?? outside?.shapeOf(id)),
    hasMoved(shape) {
      // This element doesn't stand directly on this level, so the answer has to come from outside.
      // If there is none, it counts as unmoved.
      if (byNumber.get(shape.sourceShapeId) !== shape) return outside?.hasMoved(shape) ?? false
      let answer = moved.get(shape)
      if (answer === undefined) {
        const before = known.get(shape.id)
        // A new element counts as moved, so lines that hold on to it are routed.
        answer = before === undefined || (before !== shape && differ(before, shape, HOLD_FIELDS))
        moved.set(shape, answer)
      }
      return answer
    },
  }
  return around
}

/** Between neighbours there is one short way; lines that turn off anyway leave it to them. */
function straightFirst(elements: readonly VsdxElement[], { shapeOf, hasMoved }: Surroundings): readonly VsdxElement[] {
  // Asks only for elbows of which at least one shape has moved, since other lines keep their way
  // anyway.
  const isStraight = (element: VsdxElement) => {
    if (element.kind !== 'connector' || element.connectorType !== 'elbow') return false
    const [from, to] = [shapeOf(element.fromShapeId), shapeOf(element.toShapeId)]
    return !!from && !!to && (hasMoved(from) || hasMoved(to)) && areNeighbours(boxOf(from), boxOf(to))
  }
  const first = new Set(elements.filter(isStraight))
  // Both parts keep their order among themselves. Without such lines the same array is returned.
  return first.size ? [...first, ...elements.filter((element) => !first.has(element))] : elements
}

/** Whether two boxes stand side by side on about one level, or above one another. */
function areNeighbours(a: ReturnType<typeof boxOf>, b: ReturnType<typeof boxOf>): boolean {
  // Distances between the centres. For two boxes of 2 by 1 at (0, 0) and (5, 0.2), down is 0.2,
  // which is less than a quarter of the height, 0.25, so they are neighbours. At (5, 0.3) they are
  // not.
  const [across, down] = [a.x + a.width / 2 - b.x - b.width / 2, a.y + a.height / 2 - b.y - b.height / 2].map(Math.abs)
  return down! < Math.min(a.height, b.height) / 4 || across! < Math.min(a.width, b.width) / 4
}

/** Brings connectors to where their shapes are now. */
function routeConnectors(page: PageDraft): void {
  // Most of the work below is needless on a page without connectors, but one may also be hidden
  // inside a group.
  if (!page.elements.some(({ kind }) => kind === 'connector') && !hasGlue(page.elements)) return
  // Empty for a new page. Lines that come with a path are then kept and the others routed.
  const known = new Map(page.before?.elements.map((element) => [element.id, element]))
  const around = surroundings(page.elements, known)
  const moves = page.before && movesOf(page.before.elements, page.elements, known)
  const lines: VsdxConnector[] = []
  for (const element of straightFirst(page.elements, around)) {
    const next = routed(element, known.get(element.id), around, page.drawn, moves)
    if (next === element) continue
    page.set(next)
    // Keeps the line as it was before this round and not its result, so that the second round
    // starts from the same state.
    if (element.kind === 'connector') lines.push(element)
  }
  // Beyond the limit the lines keep their ways from the first round, and the steps after it are
  // left out, too.
  if (lines.length > MOST_LINES_AGAIN) return
  // The first of them couldn't know yet where the others would end.
  const settled = { ...around, isSettled: () => true }
  // With a single line there were no others to wait for. Now that isSettled is true throughout,
  // the lines count as having found their ways.
  if (lines.length > 1) for (const line of lines) page.set(routed(line, known.get(line.id), settled, page.drawn, moves))
  // Lines that hold on to other lines need the final ways of those, and labels need the final ways
  // of both.
  followLines(page, known, lines)
  placeLabels(page, known, lines, settled)
}

/** Lines that hold on to others come along once these are where they end, and then those that hold on to them. */
function followLines(page: PageDraft, known: ReadonlyMap<string, VsdxElement>, lines: readonly VsdxConnector[]): void {
  // Numbers of the lines that changed in the last round. It ends when a round changes nothing.
  let ahead = new Set(lines.map(({ sourceShapeId }) => sourceShapeId))
  // A line is moved once at most. Without this, two lines that hold on to each other would lead
  // one another on without end.
  const done = new Set<string>()
  while (ahead.size) {
    // A line may also be named by its negated number: with 7 ahead, -7 matches as well. An absent
    // id becomes 0.
    const isAhead = (id = 0) => ahead.has(id) || (id < 0 && ahead.has(-id))
    const isLed = (one: VsdxElement): one is VsdxConnector =>
      one.kind === 'connector' && (isAhead(one.fromShapeId) || isAhead(one.toShapeId))
    const led = page.elements.filter(isLed)
    if (!led.length) return
    // Made anew in each round, because the lines replaced in the last one must be found at their
    // new ends.
    const around = surroundings(page.elements, known)
    const next = new Set<number>()
    for (const line of led) {
      const before = known.get(line.id)
      // New lines and those whose way was drawn by the caller stay as they are.
      if (before?.kind !== 'connector' || page.drawn.has(line.id) || done.has(line.id)) continue
      // A line that is still the old object has not been routed yet. Another already has a new
      // way, and just its ends need to catch up.
      const now = line === before ? routed(line, before, around, page.drawn) : ledAlong(line, before, around)
      if (now === line) continue
      page.set(now)
      done.add(line.id)
      next.add(line.sourceShapeId)
    }
    ahead = next
  }
}

/** A line with a new way, whose ends on other lines were still looked for where those had been. */
function ledAlong(line: VsdxConnector, before: VsdxConnector, around: Surroundings): VsdxConnector {
  const held = [line.fromShapeId, line.toShapeId].map((id) => around.shapeOf(id))
  const led = alongLines(line, before, held, around)
  // Both ends are where they should be, so the same object is returned and the caller sees that
  // nothing changed.
  if (!differ(line, led, ['x', 'y', 'width', 'height'])) return line
  // An end on another line is passed on without a shape, since alongLines has already worked out
  // its point.
  const [start, end] = held.map((shape) => (shape?.kind === 'connector' ? undefined : shape))
  // The old path is cleared, as it belongs to the former ends; the line itself goes along as the
  // known state.
  return routeConnector({ ...led, path: '' }, start, end, line, around.all, around.isSettled)
}

/**
 * Called apart from routeConnectors, which may return early, so that this step also happens on
 * pages where no line had to be routed.
 */
function groundLabels(page: PageDraft): void {
  const before = page.before?.elements
  if (!before) return
  const known = new Map(before.map((element) => [element.id, element]))
  for (const line of labelsOnGround(page.elements, before, known)) page.set(line)
}

/** Labels make way for shapes that are new or went elsewhere, for such lines, and for others when they are typed. */
function placeLabels(
  page: PageDraft,
  known: ReadonlyMap<string, VsdxElement>,
  lines: readonly VsdxConnector[],
  around: Surroundings,
): void {
  const before = page.before?.elements
  if (!before) return
  // By identity again: an element that was rebuilt without need would make labels move.
  const changed = page.elements.filter((element) => element !== known.get(element.id))
  const added = onlyNewShape(changed, known)
  const isPlaced = (one: VsdxElement) => {
    // An old element is in the way if its place or size changed. A new one counts only if it is
    // the one new shape and has no text.
    const old = known.get(one.id)
    // Labels don't come back when a copy is moved on from where it came.
    return isObstacle(one) && (old ? differ(old, one, HOLD_FIELDS) : one === added && !added.text)
  }
  const isAnyInWay = lines.length > 0 || changed.some(isPlaced)
  // With something in the way, each label on the page is looked at. Otherwise it is just those of
  // changed elements, and of these the ones whose text is different.
  for (const element of isAnyInWay ? page.elements : changed) {
    const old = known.get(element.id)
    // New lines have no former label to go by; they are dealt with in the loop at the end.
    if (element.kind !== 'connector' || old?.kind !== 'connector') continue
    if (!isAnyInWay && element.text === old.text) continue
    const labelled = (line: VsdxConnector) =>
      withFreeLabel(line, page.elements, { line: old, elements: before }, changed)
    let next = labelled(element)
    // A line that shares its way with others had no label yet when it found that.
    if (!old.text && isStruckThrough(next, page.elements)) {
      const apart = labelled(anew(element, around))
      // The other way is taken only if it frees the label. If it doesn't, the line keeps its way.
      if (!isStruckThrough(apart, page.elements)) next = apart
    }
    if (next !== element) page.set(next)
  }
  for (const { id } of lines) {
    // Read from the page again, because lines holds the states from before the routing.
    const line = page.get(id)
    // Old lines were handled above, so new ones are left here.
    if (known.has(id) || line.kind !== 'connector') continue
    const next = beneathLabels(line, page.elements)
    if (next !== line) page.set(next)
  }
}

/** A line that found its way by itself, on the one that it would find now. */
function anew(line: VsdxConnector, { shapeOf, all, isSettled }: Surroundings): VsdxConnector {
  const [from, to] = [shapeOf(line.fromShapeId), shapeOf(line.toShapeId)]
  const isHeld = from && to && from.kind !== 'connector' && to.kind !== 'connector'
  // Ends on other lines, other types of connectors and bends set by hand stay as they are, as a
  // fresh search would lose them.
  if (!isHeld || line.connectorType !== 'elbow' || line.routePoints) return line
  return routeConnector({ ...line, path: '' }, from, to, line, all, isSettled)
}

/** More than people move by hand: finding all their ways twice would take too long. */
const MOST_LINES_AGAIN = 200

/**
 * Gives the element with a way that fits its surroundings, or the same object if it fits already.
 * The tests run from cheap to costly: a way given by the caller stays, an up-to-date line at most
 * makes room for moved shapes, a line whose two shapes moved alike is shifted, and the rest is
 * routed anew.
 */
function routed(
  element: VsdxElement,
  old: VsdxElement | undefined,
  around: Surroundings,
  drawn: ReadonlySet<string>,
  moves?: Moves,
): VsdxElement {
  if (element.kind === 'shape' && hasGlue(element.children)) return withRoutedMembers(element, old, around)
  if (element.kind !== 'connector') return element
  const before = old?.kind === 'connector' ? old : undefined
  // A path without a former state came with the element, and one in drawn was asked for. Both
  // stay, even if the shapes moved.
  if (element.path && (!before || drawn.has(element.id))) return element
  const [from, to] = [around.shapeOf(element.fromShapeId), around.shapeOf(element.toShapeId)]
  const isChanged = before !== undefined && before !== element && differ(before, element, ROUTE_FIELDS)
  // Reasons for a new way: there is no path, the line's own fields changed by more than a lost
  // hold, or one of its shapes has moved.
  const isStale =
    !element.path ||
    (isChanged && !isOnlyFreed(element, before)) ||
    (from !== undefined && around.hasMoved(from)) ||
    (to !== undefined && around.hasMoved(to))
  // Without moves, as for members of groups and in followLines, the line stays exactly as it is.
  if (!isStale) return before && moves ? pastMovedShapes(element, from, to, moves) : element
  const travelled = before && travelledWith(element, before, [from, to], around)
  if (travelled) return travelled
  // A line that was moved as a whole is right for where it is now.
  const isUnmoved = before !== undefined && element.path === before.path
  const line = isUnmoved ? alongLines(element, before, [from, to], around) : element
  const [start, end] = [from, to].map((shape) => (shape?.kind === 'connector' ? undefined : shape))
  const known = isUnmoved ? before : element
  return routeConnector(line, start, end, known, around.all, around.isSettled, around.before)
}

/** What an end held on to is gone, and nothing else is new: the line stays as it was. */
const isOnlyFreed = (line: VsdxConnector, before: VsdxConnector): boolean =>
  line.path === before.path &&
  !differ(before, line, WAY) &&
  (['from', 'to'] as const).every((end) => {
    // An end that holds nothing now is fine. One that still holds something must do so as before,
    // with the same shape and the same point.
    const fields = GLUE.map((name) => end + name)
    return line[`${end}ShapeId`] === undefined || !differ(before, line, fields)
  })

/** Ends that hold on to another line go as far as the nearer end of that line. */
function alongLines(
  line: VsdxConnector,
  before: VsdxConnector,
  held: readonly (VsdxElement | undefined)[],
  around: Surroundings,
): VsdxConnector {
  // A line runs from x, y to x + width, y + height. Width and height may be negative, so the first
  // point isn't necessarily the upper left.
  const endsOf = ({ x, y, width, height }: VsdxElement) => [
    { x, y },
    { x: x + width, y: y + height },
  ]
  const [start, end] = endsOf(before).map((point, index) => {
    const target = held[index]
    const old = target && around.before(target)
    // Ends that hold a shape or nothing keep the point that the line has now; the router deals
    // with shapes.
    if (target?.kind !== 'connector' || !old) return endsOf(line)[index]!
    // Say the end lay at (4, 2) on a line from (0, 2) to (5, 2). The distances are 4 and 1, so the
    // second end is nearer. If that went to (5, 3), this end goes to (4, 3). If both are equally
    // far, the first is taken.
    const distances = endsOf(old).map(({ x, y }) => Math.hypot(x - point.x, y - point.y))
    const nearer = distances[0]! <= distances[1]! ? 0 : 1
    const [from, to] = [endsOf(old)[nearer]!, endsOf(target)[nearer]!]
    return { x: point.x + to.x - from.x, y: point.y + to.y - from.y }
  }) as [Point, Point]
  return { ...line, x: start.x, y: start.y, width: end.x - start.x, height: end.y - start.y }
}

/** Bends of a line that was only moved went along with it. */
function isBentAnew(line: VsdxConnector, before: VsdxConnector, { dx, dy }: { dx: number; dy: number }): boolean {
  // The same array means that the bends weren't touched, even if the line was moved.
  if (line.routePoints === before.routePoints) return false
  const moved = before.routePoints?.map(({ x, y }) => ({ x: x + dx, y: y + dy }))
  // Compares with a tolerance of 0.05, so that rounding during the move isn't taken for a new
  // bend.
  return !vsdxLooksEqual(line.routePoints, moved, 0.05)
}

/** A line whose two shapes went the same way goes with them as it is, whatever way it would find now. */
function travelledWith(
  line: VsdxConnector,
  before: VsdxConnector,
  held: readonly (VsdxElement | undefined)[],
  around: Surroundings,
): VsdxConnector | undefined {
  // How far each held shape went. A shape that was resized, turned or given other connection
  // points has no simple shift, and neither has an end without a former shape.
  const shifts = held.map((shape) => {
    const old = shape && around.before(shape)
    const isSame = old && !differ(old, shape, ['width', 'height', 'rotation', 'connectionPoints'])
    return isSame ? { dx: shape.x - old.x, dy: shape.y - old.y } : undefined
  })
  const [from, to] = shifts
  if (!from || !to || !vsdxLooksEqual(from, to) || !line.path) return undefined
  // Position and bends may differ, as a move changes these. A change of size, type or hold means
  // that the line needs a new way.
  if (
    differ(
      before,
      line,
      ROUTE_FIELDS.filter((name) => name !== 'x' && name !== 'y' && name !== 'routePoints'),
    )
  ) {
    return undefined
  }
  // How far the line itself has gone already, for instance because it was selected along with its
  // shapes.
  const way = { dx: line.x - before.x, dy: line.y - before.y }
  if (isBentAnew(line, before, way)) return undefined
  // What is left to go. If the shapes went by (2, 0) and the line stayed, (2, 0) is left and the
  // line is shifted by it. If the line went along, nothing is left.
  const [dx, dy] = [from.dx - way.dx, from.dy - way.dy]
  const isMovedAlready = Math.abs(dx) < 0.01 && Math.abs(dy) < 0.01
  // The line is where it should be, but a path that is still the old one although the shapes moved
  // doesn't belong to that place. Returning undefined has it routed anew.
  if (isMovedAlready) return line.path === before.path && (from.dx || from.dy) ? undefined : line
  return line.path === before.path ? shiftElement(line, dx, dy) : undefined
}

function withRoutedMembers(group: VsdxShape, old: VsdxElement | undefined, outside: Surroundings): VsdxShape {
  // There are members here, since the caller has asked hasGlue first.
  const members = group.children!
  const known = new Map((old?.kind === 'shape' ? old.children : undefined)?.map((member) => [member.id, member]))
  // The places in a group that is turned aren't those of the page.
  const around = surroundings(members, known, group.rotation ? undefined : outside)
  // No member counts as drawn by the caller, and no moves are passed, so lines in groups don't
  // make room for shapes that were moved.
  const children = members.map((member) => routed(member, known.get(member.id), around, new Set()))
  // Members that were rebuilt with equal contents don't count, so the group stays the same object
  // and isn't reported as changed.
  const isSame = children.every((child, i) => child === members[i] || vsdxDeepEqual(child, members[i]))
  return isSame ? group : { ...group, children }
}
