import {
  applyAuthorIdentityPatch,
  assertHistoryExpectations,
  type CollectionChange,
  type DocumentRestorePlan,
  type WordBlock,
} from '@/word/model'
import type { DocumentEdit } from './document-edit'
import { recordChanges } from './references'

interface Placed<Item> {
  readonly anchors: readonly string[]
  readonly value: Item
}

/**
 * Puts each item behind the nearest of its anchors that is there; without one, behind the item placed before it. Those that
 * are there already stay.
 */
function placeItems<Item extends { readonly id: string }>(
  items: readonly Item[],
  placed: readonly Placed<Item>[],
): Item[] {
  const behind = new Map<string | undefined, Item[]>()
  const present = new Set(items.map((item) => item.id))
  let last: string | undefined
  for (const { anchors, value } of placed) {
    if (present.has(value.id)) {
      last = value.id
      continue
    }
    const anchor = anchors.findLast((id) => present.has(id)) ?? last
    last = value.id
    const list = behind.get(anchor)
    if (list) list.push(value)
    else behind.set(anchor, [value])
    present.add(value.id)
  }
  const out: Item[] = []
  const add = (list: readonly Item[] | undefined) => {
    for (const item of list ?? []) {
      out.push(item)
      add(behind.get(item.id))
    }
  }
  add(behind.get(undefined))
  add(items)
  return out
}

function restoreCollection<Item extends { readonly id: string }>(
  items: readonly Item[],
  change: CollectionChange<Item>,
): readonly Item[] {
  const removed = new Set(change.removeIds)
  return placeItems(
    items.filter((item) => !removed.has(item.id)),
    change.insert,
  )
}

/** Brings the document to the state that a plan describes, when what it expects still holds. */
export function restoreDocument(edit: DocumentEdit, plan: DocumentRestorePlan): void {
  const { document } = edit
  assertHistoryExpectations(document, plan)
  edit.isRestoring = true
  const removed = new Set(plan.removeBlockIds)
  if (removed.size > 0 || plan.insert.length > 0) {
    // What is its own anchor takes the place that it has, whatever others have put beside it.
    const staying = new Map(
      plan.insert.flatMap(({ anchors, block }) => (anchors.at(-1) === block.id ? [[block.id, block] as const] : [])),
    )
    const kept = document.blocks.flatMap((block) => staying.get(block.id) ?? (removed.has(block.id) ? [] : block))
    const placed = plan.insert.map(({ anchors, block }): Placed<WordBlock> => ({ anchors, value: block }))
    edit.blocks.replaceAll(placeItems(kept, placed))
    for (const id of removed) edit.affected.add(id)
    for (const { block } of plan.insert) edit.affected.add(block.id)
  }
  for (const key of plan.clearUnits) edit.set(key, undefined as never)
  for (const [key, value] of Object.entries(plan.units)) edit.set(key as 'settings', value as never)
  const { comments, revisions } = plan.collections ?? {}
  if (comments) edit.set('comments', restoreCollection(edit.get('comments'), comments))
  if (revisions) edit.set('revisions', restoreCollection(edit.get('revisions'), revisions))
  // Rows and cells of others may have come under a change that this step had made, or bring some of their own along.
  recordChanges(
    edit,
    plan.insert.map(({ block }) => block),
  )
  if (plan.authorIdentities) {
    edit.set('authorIdentities', applyAuthorIdentityPatch(edit.document, plan.authorIdentities).authorIdentities)
  }
}
