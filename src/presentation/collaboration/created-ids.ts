/*
 * Rewrites a batch of editor actions so that each participant who applies it gets the same ids,
 * and checks a resulting deck against the ids its actions carried. prepareActions goes through the
 * batch in order, plans creating actions on a working document to count what they make, and fills
 * in missing ids from the caller's number source. Names chosen by an application are swapped for
 * shared ids through one map that grows along the way, so the order of actions matters.
 * checkCreatedIds works apart from this: it compares the decks before and after and returns a
 * reason as text rather than throwing.
 */
import type { EditorAction, PptxDocument, PptxSlide } from '../model'
import { editorActionFields, isInheritedProjection } from '../model'
import type { PptxKernelSession } from '../session'

/**
 * Each space is numbered separately. shapeId numbers also serve groups and SmartArt nodes, and
 * commentId numbers serve both comments and new comment authors.
 */
export type IdSpace = 'slideId' | 'shapeId' | 'commentId'
export type TakeId = (space: IdSpace) => number

/** The members by which an action says what new things are called. */
const ID_FIELDS = ['id', 'newSlideIds', 'newElementIds', 'newGroupIds', 'newCommentIds'] as const

/** What is written into a new node names it, wherever others add some meanwhile. */
const makesNode = (action: EditorAction) =>
  action.type === 'updateSmartArt' && action.operation.type === 'node.add' && action.operation.id === undefined

/**
 * Goes by what the action's type may carry, not by what is filled in, so an action that already
 * has all its ids still counts.
 */
const creates = (action: EditorAction): boolean => {
  if (makesNode(action)) return true
  const { optional } = editorActionFields(action.type)
  return ID_FIELDS.some((field) => optional.includes(field))
}

const AUTOFIT: ReadonlySet<EditorAction['type']> = new Set(['autoFitTextToBox', 'autoFitBoxToText'])

const PLACE: ReadonlySet<string> = new Set(['x', 'y', 'width', 'height'])

/** Text is measured by its author alone: others get the sizes that came of it. */
function measured(session: PptxKernelSession, document: PptxDocument, action: EditorAction): readonly EditorAction[] {
  // Only the planned operations are used here, not the planned document. No operations give an
  // empty list, and the action then drops out of the batch.
  const { operations } = session.planActionsOnDocument(document, [action]).transaction
  return operations.map((operation): EditorAction => {
    if (operation.type === 'resizeElement' || operation.type === 'updateElement') {
      const { slideId, elementId } = operation
      const patch: Readonly<Record<string, unknown>> =
        operation.type === 'resizeElement' ? { height: operation.height } : operation.patch
      const { autoFit, ...rest } = patch
      // A patch of autoFit alone becomes a format action. One that mixes autoFit with a size fits
      // neither case and ends in the throw below.
      if (autoFit !== undefined && Object.keys(rest).length === 0) {
        return { type: 'updateTextBoxFormat', slideId, elementIds: [elementId], autoFit } as EditorAction
      }
      // What is aligned to the middle or the bottom moves, too.
      if (autoFit === undefined && Object.keys(rest).every((field) => PLACE.has(field))) {
        return { type: 'updateElementGeometry', slideId, elements: [{ elementId, ...rest }] }
      }
    }
    // Failing here stops the whole batch, so a measured change that can't be expressed as plain
    // sizes is not passed on.
    throw new Error(`Unexpected ${action.type} operation ${operation.type}`)
  })
}

const ownElements = (slide: PptxSlide) => slide.elements.filter((element) => !isInheritedProjection(element))

/**
 * A group is known only by the tag on its members, so the set turns three elements with one tag
 * into one group.
 */
const groupsOf = (slide: PptxSlide) => new Set(slide.elements.flatMap((element) => element.tags?.editorGroupId ?? []))

/** The numbers that a deck has of a space. */
export function idsInUse({ slides, commentAuthors = {} }: PptxDocument, space: IdSpace): readonly number[] {
  const ids: Record<IdSpace, () => readonly string[]> = {
    slideId: () => slides.map(({ id }) => id),
    shapeId: () => slides.flatMap((slide) => [...slide.elements.map(({ id }) => id), ...groupsOf(slide)]),
    commentId: () => [
      ...Object.keys(commentAuthors),
      ...slides.flatMap(({ comments = [] }) => comments.map(({ id }) => id)),
    ],
  }
  // Takes the digits at the end: "256.7" gives 7 and "3:12" gives 12. An id without them gives
  // NaN, which equals no number that is taken later.
  return ids[space]().map((id) => Number(/\d+$/.exec(id)?.[0]))
}

/** What an action makes, beside the slides that it inserts with everything on them. */
interface Created {
  /**
   * These are the ids of the trial plan. Their count and the slides they point to matter, as named
   * gives the slides other ids.
   */
  readonly slideIds: readonly string[]
  /** On slides that were there. */
  readonly elementCount: number
  readonly groupCount: number
}

function createdBetween(before: PptxDocument, after: PptxDocument): Created {
  const old = new Map(before.slides.map((slide) => [slide.id, slide]))
  let [elementCount, groupCount] = [0, 0]
  for (const slide of after.slides) {
    const known = old.get(slide.id)
    // An untouched slide is recognised by being the same object, so this relies on planning to
    // replace each slide it changes. New slides are skipped because their elements are named after
    // them.
    if (!known || known === slide) continue
    const elements = new Set(ownElements(known).map(({ id }) => id))
    // Only additions count: elements 1 and 2 becoming 2, 8 and 9 give two, and the removed one is
    // not subtracted.
    elementCount += ownElements(slide).filter(({ id }) => !elements.has(id)).length
    const groups = groupsOf(known)
    groupCount += [...groupsOf(slide)].filter((id) => !groups.has(id)).length
  }
  return { slideIds: after.slides.map(({ id }) => id).filter((id) => !old.has(id)), elementCount, groupCount }
}

/** Chooses the author of new comments, always the same for one name. */
export type ChooseCommentAuthor = (
  document: PptxDocument,
  authorName: string | undefined,
  newId: () => string,
) => string

function named(
  action: EditorAction,
  before: PptxDocument,
  after: PptxDocument,
  take: TakeId,
  commentAuthor: ChooseCommentAuthor,
): EditorAction {
  const { optional } = editorActionFields(action.type)
  const given = action as Readonly<Record<string, unknown>>
  // A field is filled only if the action's type accepts it and the caller left it undefined, so
  // given ids stay.
  const lacks = (field: string) => optional.includes(field) && given[field] === undefined
  const times = (count: number, id: () => string) => Array.from({ length: count }, id)
  const { slideIds, elementCount, groupCount } = createdBetween(before, after)
  const newSlideId = () => String(take('slideId'))
  const newShapeId = () => `${String(given.slideId)}.${take('shapeId')}`
  const ids: Record<string, unknown> = {}
  if (action.type === 'updateSmartArt') {
    if (makesNode(action)) ids.operation = { ...action.operation, id: `${action.elementId}-node-${take('shapeId')}` }
  } else if (action.type === 'createSection') {
    if (lacks('id')) ids.id = newSectionId()
  } else if (action.type === 'addSlideComment') {
    if (lacks('id')) {
      const authorId = action.authorId ?? commentAuthor(before, action.authorName, () => String(take('commentId')))
      // The author is written along with the id, since the id starts with it: author "3" and
      // number 8 give "3:8".
      Object.assign(ids, { authorId, id: `${authorId}:${take('commentId')}` })
    }
  } else if (slideIds.length > 0) {
    // Elements of a new slide are called after it, so that its id is enough.
    if (lacks('newSlideIds')) ids.newSlideIds = times(slideIds.length, newSlideId)
    else if (lacks('id')) ids.id = newSlideId()
    const comments = after.slides.flatMap((slide) => (slideIds.includes(slide.id) ? (slide.comments ?? []) : []))
    // None are named, too: others may comment on the original before they have the copy.
    if ((comments.length > 0 || action.type === 'duplicateSlide') && lacks('newCommentIds')) {
      ids.newCommentIds = comments.map(({ authorId = '', authorName }) => {
        // Authors already in the deck keep their id. Others are chosen by name, which may use up a
        // commentId number before the comment takes its own.
        const isKnown = before.commentAuthors?.[authorId] !== undefined
        const author = isKnown ? authorId : commentAuthor(before, authorName, () => String(take('commentId')))
        return `${author}:${take('commentId')}`
      })
    }
  } else if (action.type === 'groupElements') {
    if (lacks('id')) ids.id = newShapeId()
  } else {
    // With numbers 5 and 6 taken, two new elements on slide 256 get "256.5" and "256.6". Groups
    // draw on the same numbers afterwards, so the two kinds don't collide.
    if (elementCount > 0 && lacks('newElementIds')) ids.newElementIds = times(elementCount, newShapeId)
    else if (elementCount > 0 && lacks('id')) ids.id = newShapeId()
    if (groupCount > 0 && lacks('newGroupIds')) ids.newGroupIds = times(groupCount, newShapeId)
  }
  return Object.keys(ids).length > 0 ? ({ ...action, ...ids } as EditorAction) : action
}

/** Names that an application has chosen for what it made, with the ids that this has in the shared deck. */
export type GivenNames = Map<string, string>

const REFERENCE = /(?:Id|Ids)$|^relativeTo$/
const ID_FIELD: ReadonlySet<string> = new Set(ID_FIELDS)

/** Names of applications are found wherever a record refers to something. */
function withIdsOf<T>(value: T, names: GivenNames, isReference = false): T {
  // Only strings in reference fields are swapped, so a text that happens to equal a name stays as
  // it is. Unknown names pass through unchanged.
  if (typeof value === 'string') return ((isReference && names.get(value)) || value) as T
  if (Array.isArray(value)) return value.map((one: unknown) => withIdsOf(one, names, isReference)) as T
  if (typeof value !== 'object' || value === null) return value
  // Each field decides anew whether it holds references. Fields that name new things are left
  // alone here, because withOwnIds handles them.
  return Object.fromEntries(
    Object.entries(value).map(([field, one]) => [
      field,
      ID_FIELD.has(field) ? one : withIdsOf(one as unknown, names, REFERENCE.test(field)),
    ]),
  ) as T
}

/** Elements of a copied slide keep their numbers, which may be among those that the service gives later. */
function takeFree(document: PptxDocument, take: TakeId): TakeId {
  // Filled once for each space, on first use, from the deck at the start of the batch. Ids made
  // later in the batch are not added, so the source itself must not repeat numbers.
  const inUse = new Map<IdSpace, ReadonlySet<number>>()
  return (space) => {
    const used = inUse.get(space) ?? new Set(idsInUse(document, space))
    inUse.set(space, used)
    // With 5 in use, a source that gives 5 and then 6 yields 6, and 5 is spent. The source has to
    // move on, or this never ends.
    for (;;) {
      const id = take(space)
      if (!used.has(id)) return id
    }
  }
}

const newSectionId = () => `{${crypto.randomUUID().toUpperCase()}}`

/** Applications may name things as they like; others need ids that nobody else gives. */
function withOwnIds(action: EditorAction, names: GivenNames, take: TakeId): EditorAction {
  const next = (names.size > 0 ? withIdsOf(action, names) : action) as EditorAction & Record<string, unknown>
  // Read after the swap, so that new shape ids start with the shared slide id and not with an
  // application's name for it.
  const slideId = String(next.slideId)
  const makesSlide = next.type === 'createSlide' || next.type === 'duplicateSlide'
  // Without a function the field stays as given. A function that returns undefined clears the
  // field, and named then fills it.
  const idFor = (field: string): ((name: string) => string | undefined) | undefined => {
    if (field === 'newSlideIds' || (field === 'id' && makesSlide)) {
      return (name) => (/^\d+$/.test(name) ? name : String(take('slideId')))
    }
    if (next.type === 'createSection') return (name) => (name.startsWith('{') ? name : newSectionId())
    // Comments get theirs with their author.
    if (next.type === 'addSlideComment') return (name) => (/:\d+$/.test(name) ? name : undefined)
    if (makesSlide || next.type === 'pasteSlides') return undefined
    // "256.7" is kept, while "box" on slide 256 becomes something like "256.9".
    return (name) => (/^\d+\.\d+$/.test(name) ? name : `${slideId}.${take('shapeId')}`)
  }
  const ids = Object.entries(next).flatMap(([field, value]) => {
    const own = ID_FIELD.has(field) ? idFor(field) : undefined
    if (!own) return []
    const chosen = (name: string) => {
      const id = own(name)
      // Recorded at once, so that later actions in the batch that refer to the name find the id.
      if (id !== undefined && id !== name) names.set(name, id)
      return id
    }
    return [[field, Array.isArray(value) ? value.map((one) => chosen(String(one))) : chosen(String(value))]]
  })
  return ids.length > 0 ? { ...next, ...Object.fromEntries(ids) } : next
}

/**
 * The same edit, so that it gives the same everywhere: whatever it makes has its id from the participant's own numbers,
 * and nothing has to be measured again.
 */
export function prepareActions(
  session: PptxKernelSession,
  actions: readonly EditorAction[],
  takeNext: TakeId,
  commentAuthor: ChooseCommentAuthor,
  names: GivenNames = new Map(),
): readonly EditorAction[] {
  // Nothing after this index needs a planned document, so those actions only get their names
  // swapped. If no action creates or measures, the index is -1 and nothing is planned.
  const last = actions.findLastIndex((action) => creates(action) || AUTOFIT.has(action.type))
  let document = session.peekDocument()
  const take = takeFree(document, takeNext)
  return actions.flatMap((given, index) => {
    const action = withOwnIds(given, names, take)
    if (index > last) return [action]
    if (AUTOFIT.has(action.type)) {
      const plain = measured(session, document, action)
      if (plain.length > 0 && index < last) ({ document } = session.planActionsOnDocument(document, plain))
      return plain
    }
    if (!creates(action)) {
      ;({ document } = session.planActionsOnDocument(document, [action]))
      return [action]
    }
    // A trial run that shows what the action makes. Its document is dropped, as its ids are not
    // the final ones.
    const { document: after } = session.planActionsOnDocument(document, [action])
    const complete = named(action, document, after, take, commentAuthor)
    // Taken from the original action, because withOwnIds has already cleared a comment name that
    // isn't in the shared form.
    const { id: name } = given as { readonly id?: string }
    if (complete.type === 'addSlideComment' && name !== undefined) names.set(name, complete.id!)
    // Planned again with the final ids, so that later actions find what they refer to.
    if (index < last) ({ document } = session.planActionsOnDocument(document, [complete]))
    return [complete]
  })
}

/**
 * Both ends of these ranges are allowed: "256" passes and "255" does not.
 */
const SHORTEST_SLIDE_ID = 256
const LAST_SLIDE_ID = 2 ** 31 - 1
const LAST_SHAPE_ID = 2 ** 32 - 1

/**
 * The digit test comes first, since Number alone would also accept "1e3" or "2.5".
 */
const inRange = (text: string, first: number, last: number) =>
  /^\d+$/.test(text) && Number(text) >= first && Number(text) <= last

/** Why the ids of what was made aren't the author's to give; nothing when they are. */
export function checkCreatedIds(
  before: PptxDocument,
  after: PptxDocument,
  actions: readonly EditorAction[],
): string | undefined {
  // One set for the whole batch: an id counts as carried whichever action holds it.
  const carried = new Set<string>()
  for (const action of actions) {
    for (const field of [...ID_FIELDS, 'authorId']) {
      const value = (action as Readonly<Record<string, unknown>>)[field]
      for (const id of Array.isArray(value) ? value : [value]) if (typeof id === 'string') carried.add(id)
    }
  }
  const old = new Map(before.slides.map((slide) => [slide.id, slide]))
  for (const slide of after.slides) {
    const known = old.get(slide.id)
    if (known === slide) continue
    if (!known) {
      if (!carried.has(slide.id)) return `Slide id ${slide.id} is not carried by the transaction's intents`
      if (!inRange(slide.id, SHORTEST_SLIDE_ID, LAST_SLIDE_ID)) {
        return `Slide id ${slide.id} is not a slideId (${SHORTEST_SLIDE_ID}..${LAST_SLIDE_ID})`
      }
    }
    const elements = new Set(known?.elements.map(({ id }) => id))
    // Elements of a new slide are not checked one by one, while its comments are, further down.
    for (const { id } of known ? ownElements(slide) : []) {
      if (elements.has(id)) continue
      if (!carried.has(id)) return `Shape id ${id} is not carried by the transaction's intents`
      // On slide 256, "256.7" leaves "7". An id with another slide's prefix leaves nothing, which
      // the range test refuses.
      const number = id.startsWith(`${slide.id}.`) ? id.slice(slide.id.length + 1) : ''
      if (!inRange(number, 1, LAST_SHAPE_ID)) return `Shape id ${id} is not a shapeId (1..${LAST_SHAPE_ID})`
    }
    const comments = new Set(known?.comments?.map(({ id }) => id))
    for (const { id, authorId } of slide.comments ?? []) {
      if (comments.has(id)) continue
      if (!carried.has(id)) return `Comment id ${id} is not carried by the transaction's intents`
      if (!authorId || !id.startsWith(`${authorId}:`)) return `Comment id ${id} is not <authorId>:<commentId>`
    }
  }
  return undefined
}
