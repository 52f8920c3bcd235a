/*
 * Keeps the threaded comments that each sheet holds in its settings: the handlers add, change,
 * resolve and delete them, and two helpers clear an area or make the comments of a copied sheet. A
 * list is replaced as a whole through context.set, not altered in place. Threads are one level
 * deep, since a new reply names the first comment of its thread, and deletion relies on that. New
 * ids are GUIDs made from numbers, so they can be worked out without chance.
 */
import type { ThreadedComment } from '@/spreadsheet/session/model'
import { cellName, parseArea } from '../package/references'
import { type Area, contains, type Sheet } from '../store'
import { type ActionContext, type ActionHandlers, cellOf } from './context'

/** Removes the threads in an area. */
export function removeComments(context: ActionContext, { key }: Sheet, area: Area): number {
  const sheet = context.workbook.sheet(key)!
  const { threadedComments } = sheet.settings
  // A comment whose address can't be read as an area stays.
  const kept = threadedComments.filter(({ address }) => {
    const cell = parseArea(address)
    return !cell || !contains(area, cell.top, cell.left)
  })
  if (kept.length === threadedComments.length) return 0
  context.set(sheet, { threadedComments: kept })
  return threadedComments.length - kept.length
}

export const commentHandlers: ActionHandlers = {
  'comment.add'({ sheet: reference, address, text, author, parentId, commentId }, context) {
    const sheet = context.edit(reference)
    const { row, column } = cellOf(address)
    const comments = sheet.settings.threadedComments
    const id = commentId === undefined ? nextId(context) : guidOf(commentId)
    if (comments.some((comment) => comment.id === id)) throw new Error(`The comment number ${commentId} is taken`)
    const parent = parentId === undefined ? undefined : comments.find((comment) => comment.id === parentId)
    if (parentId !== undefined && !parent) throw new Error(`Comment not found: ${parentId}`)
    // A reply takes the address of its parent, whatever address the action gives.
    const comment: ThreadedComment = {
      id,
      address: parent?.address ?? cellName(row, column),
      // Replies to replies belong to the thread's first comment.
      ...(parent ? { parentId: parent.parentId ?? parent.id } : {}),
      author: { id: author.id, name: author.name ?? author.id },
      text,
      createdAt: new Date(context.clock.now).toISOString(),
    }
    context.set(sheet, { threadedComments: [...comments, comment] })
    context.created.add(id)
    return 1
  },

  'comment.update': ({ comment, text }, context) => change(context, comment, (one) => ({ ...one, text })),

  'comment.resolve': ({ comment, resolved }, context) =>
    change(context, comment, (one) => {
      if (one.parentId) throw new Error('Only a whole thread can be resolved')
      return { ...one, resolved }
    }),

  'comment.delete': ({ comment }, context) => change(context, comment, () => undefined),
}

function change(
  context: ActionContext,
  id: string,
  next: (comment: ThreadedComment) => ThreadedComment | undefined,
): number {
  for (const sheet of context.workbook.content.sheets) {
    const comments = sheet.settings.threadedComments
    const comment = comments.find((one) => one.id === id)
    if (!comment) continue
    // Runs before anything is edited, so an error from next leaves the sheet as it was.
    const changed = next(comment)
    context.edit(`sheet-${sheet.key}`)
    context.set(sheet, {
      threadedComments: comments.flatMap((one) => {
        if (one === comment) return changed ?? []
        // When the comment goes, its replies go with it. Deleting a reply takes only that one, as
        // comment.add lets no other name it as parent.
        return !changed && one.parentId === id ? [] : [one]
      }),
    })
    if (!changed) context.deleted.add(id)
    return 1
  }
  throw new Error(`Comment not found: ${id}`)
}

/** The threads of a sheet for its copy. Their ids come from the copy's number, so they are the same on every machine. */
export function copyComments(comments: readonly ThreadedComment[], sheetKey: number): ThreadedComment[] {
  const prefix = sheetKey.toString(16).toUpperCase().padStart(8, '0')
  // All ids are made before any comment is copied, so a reply finds its parent's new id in either
  // order. For sheet key 26 the second comment gets {0000001A-0000-0000-0000-000000000002}.
  const ids = new Map(comments.map(({ id }, index) => [id, guidOf(index + 1).replace('{00000000', `{${prefix}`)]))
  return comments.map(({ parentId, ...comment }) => ({
    ...comment,
    id: ids.get(comment.id)!,
    ...(parentId === undefined ? {} : { parentId: ids.get(parentId) ?? parentId }),
  }))
}

const guidOf = (number: number) => `{00000000-0000-0000-0000-${number.toString(16).toUpperCase().padStart(12, '0')}}`

/** The first number above those that the workbook's own comments use. */
function nextId({ workbook, isShared }: ActionContext): string {
  // Others may be adding comments at the same time, so the next number here could be given twice.
  if (isShared) throw new Error('Co-authoring needs the number of the new comment')
  let number = 0
  for (const { settings } of workbook.content.sheets) {
    for (const { id } of settings.threadedComments) {
      // Ids that copyComments made with a key above 0 don't match, because their first group isn't
      // zero. If the highest match ends in 0A, the next id ends in 0B.
      const match = /^\{0{8}-0{4}-0{4}-0{4}-([0-9A-F]{12})\}$/.exec(id)
      if (match) number = Math.max(number, Number.parseInt(match[1]!, 16))
    }
  }
  return guidOf(number + 1)
}
