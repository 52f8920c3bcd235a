/*
 * Turns one write command into a plan of model actions, with a count of what it affects and the
 * IDs it creates. planCommand is the way in: it finds the page, replaces client IDs by element IDs
 * and hands the command to the planner for its type, or to a general one that checks the elements
 * and passes the command on as an action. Planners look elements up in the batch rather than on
 * the page, because earlier commands of the call may have added or changed some. Moves and updates
 * are noted back in the batch for the same reason.
 */
import type { AiCommandInput } from '@/core/ai'
import {
  changesWithin,
  type ShapeDataField,
  VSDX_FIELDS_OF_KIND,
  type VsdxAction,
  type VsdxComment,
  type VsdxElement,
  type VsdxElementChanges,
  type VsdxPage,
  type VsdxPageChanges,
} from '../../model'
import { inFlowOrder } from '../flow-layout'
import { laidOutIds, withWhatTheyHold } from '../laid-out'
import { proposeVsdxLayout } from '../layout'
import { addressOf } from '../link-address'
import { elementOf, pageOf, vsdxAiError } from './error'
import { assertOutline, assertSize, planConnector, planLine, planPicture, planShape } from './insertions'
import type { Plan, WriteBatch } from './write-batch'

/**
 * Gets a page that was found and a command whose element names are already IDs. The result may be
 * a promise because pictures wait for the host.
 */
type Planner = (batch: WriteBatch, page: VsdxPage, command: AiCommandInput, index: number) => Plan | Promise<Plan>

/** The command without its type and without what it leaves out, as the action of the same name. */
const sameAction: Planner = (_batch, _page, command) => {
  // Only undefined is dropped; null, false, 0 and empty text are passed on. No effectCount is set
  // here, so callers add their own.
  const action = Object.fromEntries(Object.entries(command).filter(([, value]) => value !== undefined))
  return { actions: [action as unknown as VsdxAction] }
}

/** Elements that exist on the page and may be changed. */
function editable(batch: WriteBatch, page: VsdxPage, command: AiCommandInput, commandIndex: number): VsdxElement[] {
  const { elementId, elementIds } = command as { elementId?: string; elementIds?: readonly string[] }
  // Names the field that the caller used, so that an error points at it.
  const field = elementIds ? 'elementIds' : 'elementId'
  // A command that names no element gives an empty list, and with it an effect count of 0 in
  // onElements.
  const ids = elementIds ?? (elementId === undefined ? [] : [elementId])
  // The first unknown or locked element stops the whole command. An ID listed twice is returned,
  // and so counted, twice.
  return ids.map((id) => {
    const element = elementOf(batch.elementsOf(page), page.id, id, commandIndex, field)
    assertUnlocked(element, commandIndex, field)
    return element
  })
}

function assertUnlocked({ id, locked }: VsdxElement, commandIndex: number, field: string): void {
  if (!locked) return
  const message = `Element ${id} is locked. Unlock it with element.update before changing it.`
  throw vsdxAiError('PermissionDenied', message, { commandIndex, path: `commands[${commandIndex}].${field}` })
}

/**
 * Also the fallback for command types without an entry in the table below.
 */
const onElements: Planner = (batch, page, command, index) => {
  const { length } = editable(batch, page, command, index)
  return { ...(sameAction(batch, page, command, index) as Plan), effectCount: length }
}

/** All others are the action of the same name, on elements that may be changed. */
const planners: Readonly<Record<string, Planner>> = {
  'shape.insert': planShape,
  'text-box.insert': planShape,
  'image.insertFromPath': planPicture,
  'line.insert': planLine,
  'connector.connect': planConnector,
  'element.update': planUpdate,
  'elements.duplicate'(batch, page, command, index) {
    const ids = command.elementIds as readonly string[]
    // The originals have to exist but may be locked, since copying leaves them as they are.
    for (const id of ids) elementOf(batch.elementsOf(page), page.id, id, index, 'elementIds')
    return { ...(sameAction(batch, page, command, index) as Plan), effectCount: ids.length }
  },
  'elements.move'(batch, page, command, index) {
    const { dx, dy } = command as unknown as { readonly dx: number; readonly dy: number }
    for (const one of editable(batch, page, command, index)) {
      // Notes the new place, so that a line planned later in the same call ends where the shape
      // will be. A shape at x 40 moved by dx 25 is noted at 65.
      batch.noteChanged(page, { ...one, x: one.x + dx, y: one.y + dy })
    }
    return onElements(batch, page, command, index)
  },
  'elements.move-to-page'(batch, page, command, index) {
    // Called for its check alone: the target page has to exist before the action is planned.
    pageOf(batch.pages, command.targetPageId, index)
    return onElements(batch, page, command, index)
  },
  'layout.apply'(batch, page, command, index) {
    const { kind, elementIds } = command as unknown as { kind: string; elementIds?: readonly string[] }
    // Looks at elements named by the command. Without elementIds there is nothing to check here,
    // and laidOutIds makes the choice below.
    editable(batch, page, command, index)
    // The page as earlier commands of the call leave it, so that new shapes are laid out too.
    const now = { ...page, elements: batch.elementsOf(page) }
    const proposal = proposeVsdxLayout(now, kind, elementIds ?? laidOutIds(now))
    const laidOut = withWhatTheyHold(now, inFlowOrder(now, proposal))
    // A layout with nothing to arrange is an empty plan, not an error.
    if (!laidOut.length) return { actions: [], effectCount: 0 }
    // New elements are completed when they are added: only what the layout changes of them is told.
    const isNew = ({ id }: VsdxElement) => !page.elements.some((one) => one.id === id)
    // Elements that were on the page before the call are sent whole, in one action.
    const elements = laidOut.filter((one) => !isNew(one))
    // For an element new in this call, the laid-out version is compared field by field with the
    // noted one. If just x went from 10 to 200, the changes are x: 200 and nothing else.
    const moves = laidOut.filter(isNew).flatMap((one) => {
      const known: object = now.elements.find(({ id }) => id === one.id)!
      // Connectors find their way anew.
      const { path: _path, ...changes } = Object.fromEntries(
        Object.entries(one).filter(([field, value]) => known[field as never] !== value),
      )
      // Fields that the layout removed don't appear among the entries compared above, so they are
      // listed apart.
      const unset = Object.keys(known).filter((field) => !(field in one))
      // A new element that stays as it was needs no action, though it still counts in effectCount.
      if (!Object.keys(changes).length && !unset.length) return []
      return [{ type: 'element.update', pageId: page.id, elementId: one.id, changes, unset } satisfies VsdxAction]
    })
    const update: VsdxAction[] = elements.length ? [{ type: 'elements.update', pageId: page.id, elements }] : []
    return { actions: [...update, ...moves], effectCount: laidOut.length }
  },
  'hyperlink.set': planHyperlink,
  'shape-data.set'(batch, page, command, index) {
    const { field } = command as unknown as { readonly field: ShapeDataField }
    // The value is brought to the field's type before the command is passed on, so the action
    // carries 12 rather than "12".
    return onElements(batch, page, { ...command, field: { ...field, value: dataValue(field, index) } }, index)
  },
  'hyperlink.clear'(batch, page, command, index) {
    const [element] = editable(batch, page, command, index)
    // Clearing is the same action as setting, only without a hyperlink.
    return { actions: [{ type: 'hyperlink.set', pageId: page.id, elementId: element!.id }], effectCount: 1 }
  },
  'comment.add'(batch, page, command, index) {
    const { elementId, text, parentId } = command as unknown as { elementId?: string; text: string; parentId?: string }
    // The element has to exist but may be locked: a comment doesn't go through editable.
    if (elementId !== undefined) elementOf(batch.elementsOf(page), page.id, elementId, index)
    // ID, author and time come from the batch and its host, not from the command.
    const comment: VsdxComment = {
      id: batch.commentId(),
      author: batch.host.author,
      createdAt: batch.host.now(),
      text,
      ...(parentId !== undefined && { parentId }),
    }
    return {
      actions: [{ type: 'comment.add', pageId: page.id, ...(elementId !== undefined && { elementId }), comment }],
      effectCount: 1,
      createdIds: [comment.id],
    }
  },
  'comment.update'(_batch, page, { elementId, commentId, text, resolved }) {
    // Tested against undefined so that resolved: false reopens a comment and fields left out stay
    // untouched.
    const changes = { ...(text !== undefined && { text }), ...(resolved !== undefined && { resolved }) }
    const action = { type: 'comment.update', pageId: page.id, commentId, changes, ...(elementId ? { elementId } : {}) }
    return { actions: [action as VsdxAction], effectCount: 1 }
  },
  'comment.delete': (batch, page, command, index) => ({
    ...(sameAction(batch, page, command, index) as Plan),
    effectCount: 1,
  }),
  'page.update'(_batch, page, command) {
    const { backgroundPageId, ...rest } = command.changes as Record<string, unknown>
    // A null backgroundPageId becomes undefined but keeps its key, which tells "no background any
    // more" from a command that doesn't mention it.
    const changes = {
      ...rest,
      ...('backgroundPageId' in (command.changes as object) && { backgroundPageId: backgroundPageId ?? undefined }),
    } as VsdxPageChanges
    return { actions: [{ type: 'page.update', pageId: page.id, changes }], effectCount: 1 }
  },
  'page.move': (batch, page, command, index) => ({
    ...(sameAction(batch, page, command, index) as Plan),
    effectCount: 1,
  }),
  'page.delete': (batch, page, command, index) => ({
    ...(sameAction(batch, page, command, index) as Plan),
    effectCount: 1,
  }),
}

/** The actions of one write command. Pages and elements that it names have to exist. */
export async function planCommand(batch: WriteBatch, command: AiCommandInput, commandIndex: number): Promise<Plan> {
  // Has to come first, as a new page has no pageId that could be looked up.
  if (command.type === 'page.add') return planPage(batch, command)
  const planner = planners[command.type] ?? onElements
  const page = pageOf(batch.pages, command.pageId, commandIndex)
  // Names are replaced once here, so planners can look these fields up by element ID alone. The
  // from and to of lines aren't among them: elementFor reads their client IDs itself.
  return planner(batch, page, withElementIds(batch.elementsOf(page), command), commandIndex)
}

const ELEMENT_FIELDS = ['elementId', 'elementIds', 'fromElementId', 'toElementId'] as const

/** Callers may also name elements by the names that they gave them. */
function withElementIds(elements: readonly VsdxElement[], command: AiCommandInput): AiCommandInput {
  // An element ID wins over an equal client ID. A name that fits neither is returned unchanged, so
  // that the later error shows what the caller wrote.
  const idOf = (name: unknown) =>
    elements.some(({ id }) => id === name) ? name : (elements.find(({ clientId }) => clientId === name)?.id ?? name)
  // Absent fields must be left out: idOf(undefined) would match the first element without a client
  // ID and put its ID into the command.
  const named = ELEMENT_FIELDS.filter((field) => command[field] !== undefined).map((field) => {
    const { [field]: value } = command
    return [field, Array.isArray(value) ? value.map(idOf) : idOf(value)]
  })
  return { ...command, ...Object.fromEntries(named) }
}

function planPage(batch: WriteBatch, command: AiCommandInput): Plan {
  // The first page lends its size to a new one that states none. With no pages at all, the numbers
  // below apply.
  const [first] = batch.pages
  const { name, width, height, isBackground, theme, description, index } = command as Record<string, unknown>
  const id = batch.pageId()
  // Optional fields are left out rather than set to undefined, and isBackground is kept only when
  // it is true.
  const page = {
    id,
    name,
    width: width ?? first?.width ?? 1100,
    height: height ?? first?.height ?? 850,
    elements: [],
    ...(isBackground === true && { isBackground }),
    ...(theme !== undefined && { theme }),
    ...(description !== undefined && { description }),
  } as unknown as VsdxPage
  // The created ID is text such as "page-3", while the page itself carries the plain ID.
  return {
    actions: [{ type: 'page.add', page, ...(index !== undefined && { index: index as number }) }],
    effectCount: 1,
    createdIds: [`page-${id}`],
  }
}

/** The value of a field as its type has it: a word in a field for numbers would be shown as none. */
function dataValue({ type, value }: ShapeDataField, commandIndex: number): ShapeDataField['value'] {
  // Values that aren't text become empty here, skip both conversions and are judged by their own
  // type below.
  const written = typeof value === 'string' ? value.trim() : ''
  // " 12.5 " becomes 12.5. Empty text is excluded because Number('') is 0, which would make up a
  // value.
  if (type === 'number' && written !== '' && Number.isFinite(Number(written))) return Number(written)
  // "TRUE" becomes true; words such as "yes" fall through and are refused.
  if (type === 'boolean' && /^(?:true|false)$/i.test(written)) return /true/i.test(written)
  // What wasn't converted must already fit: "twelve" in a number field is refused, while a field
  // of type string takes any value as it is. A date only has to be parsable and stays as it was
  // written.
  const isSound =
    type === 'string' || (type === 'date' ? !Number.isNaN(Date.parse(String(value))) : typeof value === type)
  if (isSound) return value
  const example = { number: '12.5', boolean: 'true', date: '"2027-05-03"', string: '""' }[type]
  const message = `${JSON.stringify(value)} is no ${type}. Give one such as ${example}, or the type "string".`
  throw vsdxAiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].field.value` })
}

const BOX = ['x', 'y', 'width', 'height'] as const

function planUpdate(batch: WriteBatch, page: VsdxPage, command: AiCommandInput, commandIndex: number): Plan {
  const { elementId, changes } = command as unknown as { elementId: string; changes: Record<string, unknown> }
  // For a member of a group, group is what holds it; otherwise group is undefined and the element
  // stands for itself.
  const { element, group } = batch.placeOf(page, elementId, commandIndex)
  // A locked element can only be unlocked.
  if (changes.locked !== false) assertUnlocked(element, commandIndex, 'elementId')
  // Null takes the outline away and names no new one, so it is checked as if no shapeType were
  // given.
  assertOutline(batch, page, { shapeType: changes.shapeType ?? undefined }, commandIndex, 'changes.shapeType')
  // Repeating the present value isn't a move: a caller may send a line back with its own x and y
  // without an error.
  const placed = BOX.find((name) => changes[name] !== undefined && changes[name] !== element[name])
  if (placed && element.kind === 'connector') {
    const message = `Element ${elementId} is a line, which goes where its ends are. Move the shapes that it joins, or shift a free line by elements.move.`
    throw vsdxAiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].changes.${placed}` })
  }
  // The changes are laid over the present size, so giving one measure is enough. A box of 100 by
  // 50 with the change height: 0 is refused at changes.height.
  if (placed) assertSize({ width: element.width, height: element.height, ...changes }, commandIndex, 'changes.')
  // Null means "take this away". The key stays with the value undefined, so the field is still
  // named among the changes.
  const next = Object.fromEntries(Object.entries(changes).map(([name, value]) => [name, value ?? undefined]))
  // What isn't named stays: bold letters keep their font.
  if (next.textFormat && element.kind !== 'image') {
    next.textFormat = { ...element.textFormat, ...(next.textFormat as object) }
  }
  // Has to run before the search for foreign fields, which should see the renamed field. Pictures
  // have an opacity of their own and skip this.
  if ('opacity' in changes && element.kind !== 'image') {
    if (element.kind === 'shape') {
      const message =
        'element.update opacity applies only to images and connectors; use fillOpacity or strokeOpacity for shapes'
      const path = `commands[${commandIndex}].changes.opacity`
      throw vsdxAiError('InvalidArgument', message, { commandIndex, path })
    }
    // An opacity of null is undefined by now and so clears strokeOpacity.
    next.strokeOpacity = next.opacity
    delete next.opacity
  }
  // Looks for a field that this kind of element doesn't have. Taking such a field away does no
  // harm, so undefined values pass.
  const foreign = Object.keys(next).find(
    (name) => next[name] !== undefined && !VSDX_FIELDS_OF_KIND[element.kind].has(name),
  )
  if (foreign) {
    const kind = { shape: 'a shape', connector: 'a line', image: 'a picture' }[element.kind]
    const path = `commands[${commandIndex}].changes.${foreign}`
    throw vsdxAiError('InvalidArgument', `Element ${elementId} is ${kind} and has no ${foreign}.`, {
      commandIndex,
      path,
    })
  }
  // Rounded corners belong to the plain outline, and a new outline comes in the place of the file's own.
  const isReshaped = typeof changes.shapeType === 'string' && element.kind === 'shape'
  // A cornerRadius of null also clears the outline, as the key alone counts; for shapeType it
  // takes an actual name.
  if ('cornerRadius' in changes || isReshaped) Object.assign(next, { geometry: undefined, path: undefined })
  const whole = group ?? element
  // For a member of a group, the change is expressed as changes of the whole group, and elementId
  // says which member is meant. Outside a group the second argument is undefined.
  const changed = changesWithin(whole, group && elementId, next as VsdxElementChanges)
  // Noted with the changes applied, so that the next command for this element builds on them. The
  // action names the group's ID if there is one.
  batch.noteChanged(page, { ...whole, ...changed } as VsdxElement)
  const update: VsdxAction = { type: 'element.update', pageId: page.id, elementId: whole.id, changes: changed }
  return { actions: [update], effectCount: 1 }
}

function planHyperlink(batch: WriteBatch, page: VsdxPage, command: AiCommandInput, commandIndex: number): Plan {
  const { address, targetPageId, description } = command as Record<string, string | number | undefined>
  const path = `commands[${commandIndex}]`
  // True when both are given and when neither is.
  if ((address === undefined) === (targetPageId === undefined)) {
    const message = 'hyperlink.set needs exactly one of address or targetPageId'
    throw vsdxAiError('InvalidArgument', message, { commandIndex, path })
  }
  // Asked of the batch's pages before the element is looked up, so a wrong target is reported
  // first.
  if (targetPageId !== undefined && !batch.pages.some(({ id }) => id === targetPageId)) {
    throw vsdxAiError('InvalidArgument', `Unknown hyperlink target page ${targetPageId}`, {
      commandIndex,
      path: `${path}.targetPageId`,
    })
  }
  const [element] = editable(batch, page, command, commandIndex)
  // An address that addressOf gives no result for is kept as written. An empty description is left
  // out.
  const hyperlink = {
    ...(address === undefined
      ? { targetPageId: targetPageId as number }
      : { address: addressOf(String(address)) ?? String(address) }),
    ...(description && { description: String(description) }),
  }
  return { actions: [{ type: 'hyperlink.set', pageId: page.id, elementId: element!.id, hyperlink }], effectCount: 1 }
}
