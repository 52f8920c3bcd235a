/*
 * Turns a document's outline, tables and pictures into one flat list of items, and reduces a
 * selection made from that list. Nesting lives in `parentId` alone, which the selection follows
 * upwards by looking ids up in the same list. Ids from an older list may therefore be passed in:
 * those that no longer match an item drop out.
 */
import {
  type ContentUnit,
  type ContentUnitOptions,
  findParagraph,
  type PictureNode,
  type WordDocument,
} from '@/word/model'
import type { ContentTarget } from '@/word/session'
import { documentPictures } from '../panels/document-figures'
import { documentTables } from '../panels/document-objects'

export type ContentKind = 'outline' | 'table' | 'image'

/** A part of a document that people can take out. */
export interface ContentItem {
  /**
   * Prefixed with the kind, so that a table and a picture with the same source id stay apart.
   */
  readonly id: string
  readonly kind: ContentKind
  readonly label: string
  readonly description?: string
  readonly tooltip?: string
  /** Of a picture. */
  readonly previewUrl?: string
  /** Of chapters. */
  readonly level?: number
  /**
   * Carries the same `outline:` prefix as `id`; without it the ancestor lookup would find nothing.
   */
  readonly parentId?: string
  readonly unit?: ContentUnit
  readonly target: ContentTarget
  /** Where it begins. */
  readonly blockId?: string
}

export interface ContentItemOptions extends ContentUnitOptions {
  /** All three unless given. */
  readonly kinds?: readonly ContentKind[]
}

const KINDS: readonly ContentKind[] = ['outline', 'table', 'image']

/**
 * Items come as outline, tables, images, whatever the order of `kinds`. `unitsOf` runs just when
 * the outline is wanted.
 */
export function viewerContentItems(
  document: WordDocument,
  unitsOf: (options: ContentUnitOptions) => { readonly units: readonly ContentUnit[] },
  { kinds = KINDS, ...options }: ContentItemOptions = {},
  urlOf?: (picture: PictureNode) => string | undefined,
): ContentItem[] {
  const items: ContentItem[] = []
  if (kinds.includes('outline')) {
    // The caller's options are spread last and so override these defaults.
    const { units } = unitsOf({ includeFrontMatter: true, includeLeadIn: true, includeEmptyLeadIn: false, ...options })
    const titleOf = (id: string | undefined) => units.find((unit) => unit.id === id)?.title
    for (const unit of units) {
      const { id, kind, title, level, parentId, headingBlockId, blockIds } = unit
      // A heading numbered "2.1" and titled "Scope" becomes "2.1 Scope"; without a marker the
      // title stands alone.
      const marker = headingBlockId && findParagraph(document, headingBlockId)?.numbering?.marker
      // The first chapter under the same parent marks where a lead-in ends, for its tooltip.
      const first = units.find((one) => one.parentId === parentId && one.kind === 'chapter')?.title
      const from = titleOf(parentId) ?? 'the parent section'
      const blockId = headingBlockId ?? blockIds[0]
      items.push({
        id: `outline:${id}`,
        kind: 'outline',
        label: kind === 'leadIn' ? '<lead-in>' : [marker, title].filter(Boolean).join(' '),
        ...(kind === 'leadIn' && { tooltip: `Contents between ${from} and ${first ?? 'the first child section'}` }),
        ...(kind === 'frontMatter' && { description: 'Content before the first heading' }),
        level: kind === 'frontMatter' ? 0 : level,
        ...(parentId !== undefined && { parentId: `outline:${parentId}` }),
        ...(blockId !== undefined && { blockId }),
        unit,
        target: { kind: 'outline', unit },
      })
    }
  }
  if (kinds.includes('table')) {
    for (const { id, caption, detail } of documentTables(document)) {
      const target = { kind: 'table', tableId: id } as const
      items.push({
        id: `table:${id}`,
        kind: 'table',
        label: caption ?? detail,
        description: detail,
        blockId: id,
        target,
      })
    }
  }
  if (kinds.includes('image')) {
    for (const { id, blockId, caption, altText, name, detail, context, picture } of documentPictures(document)) {
      const previewUrl = picture && urlOf?.(picture)
      items.push({
        id: `image:${id}`,
        kind: 'image',
        label: caption ?? altText ?? name ?? detail,
        description: context ?? detail,
        blockId,
        ...(previewUrl && { previewUrl }),
        target: { kind: 'picture', blockId, objectId: id, ...(caption && { figureCaption: caption }) },
      })
    }
  }
  return items
}

/** The items above one in the outline, the nearest first. */
export function ancestorsOf(items: readonly ContentItem[], id: string): readonly string[] {
  const found: string[] = []
  let parent = items.find((item) => item.id === id)?.parentId
  // Ends at a parent already found, so that a circular chain can't loop for ever.
  while (parent !== undefined && !found.includes(parent)) {
    const next: string = parent
    found.push(next)
    parent = items.find((item) => item.id === next)?.parentId
  }
  return found
}

/** A chapter stands for all that is in it. */
export function soundSelection(items: readonly ContentItem[], ids: readonly string[], isMultiple = true): string[] {
  // Drops repeats and unknown ids, keeping the order of first choice.
  const known = [...new Set(ids)].filter((id) => items.some((item) => item.id === id))
  // Compares with all known ids, so order doesn't matter: from 1.1.1 and 1 just 1 stays, even
  // though 1.1 between them wasn't chosen.
  const kept = known.filter((id) => !ancestorsOf(items, id).some((above) => known.includes(above)))
  // In single choice the latest one wins: 1, then 2, leaves 2.
  return isMultiple ? kept : kept.slice(-1)
}
