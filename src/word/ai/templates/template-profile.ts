/*
 * Stores template profiles in the document and plans the filling or stripping of their slots. A
 * profile ties slot keys to content-control tags; the controls are looked up again by tag on each
 * call. Both plans go through planFor, which loads the profile, checks the slot's kind, lets
 * plainSlot prove that the slot can be changed, and only then builds commands. A refusal on one
 * slot throws, so no commands come back for the others. readTemplateSlots reports the state of the
 * slots without planning anything.
 */
import {
  type ContentControl,
  type DocxCommand,
  findParagraph,
  hasLockedContents,
  type ParagraphBlock,
  paragraphText,
  type WordDocument,
} from '@/word/model'
import { invalid, refusal } from '../errors'
import { assertNoAnnotationSplit } from '../sections'
import type { SemanticPlan, SemanticPlanner } from '../semantic-plan'
import { setParagraphText } from '../writing/expand-commands'
import { readDocumentRecord, writeDocumentRecord } from './document-record'
import { assertStyleRole, styleRoles } from './style-roles'

/** A place that a template leaves to its writers, held by the content control with the slot's tag. */
export interface TemplateSlot {
  readonly key: string
  readonly controlTag: string
  /** "instruction" only tells the writer what to do and goes before the document is finished. */
  readonly kind: 'content' | 'instruction' | 'optional'
  /**
   * Counts as false when left out. It has a part in needsContent, but does not stop a fill or a
   * strip.
   */
  readonly required?: boolean
  /** Whose style its paragraphs take. */
  readonly role?: string
}

export interface TemplateProfile {
  readonly key: string
  readonly slots: readonly TemplateSlot[]
}

/**
 * The profile's key follows, so each profile has a property of its own.
 */
const PREFIX = 'quarnel.templateProfile:'
const MOST_SLOTS = 100

const isSlot = (slot: unknown): slot is TemplateSlot => {
  const { key, controlTag, kind } = (slot ?? {}) as Partial<TemplateSlot>
  return (
    typeof key === 'string' && typeof controlTag === 'string' && ['content', 'instruction', 'optional'].includes(kind!)
  )
}

const areUnique = (texts: readonly string[]) => new Set(texts).size === texts.length

export function loadTemplateProfile(document: WordDocument, key: string): TemplateProfile {
  const stored = readDocumentRecord(document, PREFIX + key)
  // Undefined means that the property is missing or isn't text. Text that can't be parsed comes
  // back as null, goes on as an empty record and ends in InvalidDocument below.
  if (stored === undefined) {
    const message = `Template profile not found: ${key}. Profiles are what template.profile.set has noted. Any other template is filled in by its text, which document.text.get reads, and by its content controls, which context.get lists.`
    throw refusal('TargetNotFound', message)
  }
  const { key: ownKey, slots } = (stored ?? {}) as Partial<TemplateProfile>
  // The record must name the key it was looked up by, so a profile copied under another property
  // name is refused.
  const isSound =
    ownKey === key &&
    Array.isArray(slots) &&
    slots.length <= MOST_SLOTS &&
    slots.every(isSlot) &&
    areUnique(slots.map((slot) => slot.key))
  if (isSound) return stored as TemplateProfile
  throw refusal('InvalidDocument', 'Invalid template profile; no content changed.')
}

export const planTemplateProfileSet: SemanticPlanner = (_, input) => {
  const { profile } = input as unknown as { readonly profile: TemplateProfile }
  const { key, slots } = profile
  // Keys must be unique for slotNamed to have one answer, and tags so that two slots don't claim
  // the same control.
  if (!areUnique(slots.map((slot) => slot.key)) || !areUnique(slots.map((slot) => slot.controlTag))) {
    throw invalid('Profile slot keys and tags must be unique.')
  }
  return { commands: [writeDocumentRecord(PREFIX + key, profile)], result: { key } }
}

const controlsOf = ({ contentControls }: WordDocument, { controlTag }: TemplateSlot) =>
  contentControls.filter(({ tag }) => tag === controlTag)

/** Which slot it is about, and the command that fills it nevertheless. */
const otherwise = ({ key }: TemplateSlot, { id }: ContentControl) => ({
  slot: key,
  recovery: { type: 'contentControl.data.set', id },
})

/** A slot's control and paragraphs, once they are known to be plain text that nothing else holds on to. */
function plainSlot(document: WordDocument, slot: TemplateSlot, taken: Set<string>) {
  const controls = controlsOf(document, slot)
  const [control] = controls
  // No control and several controls both stop here, with different codes: picking the first of
  // several could change the wrong place.
  if (!control || controls.length > 1) {
    const message = `Template slot ${slot.key} must resolve to one content control.`
    throw refusal(control ? 'AmbiguousTarget' : 'TargetNotFound', message)
  }
  const { id, blockIds = [], rootBlockIds, binding, lock, inlineNodeId } = control
  // In WordprocessingML, sdtLocked guards the control itself against deletion, while
  // hasLockedContents asks about what is inside. Either one is enough to refuse, for filling as
  // for stripping.
  if (binding?.sensitive || hasLockedContents(control) || lock === 'sdtLocked') {
    throw refusal('PermissionDenied', 'Locked or sensitive template slots cannot be changed.')
  }
  // An empty control is refused as well, so callers can count on at least one paragraph.
  if (inlineNodeId !== undefined || binding || blockIds.length === 0) {
    const message = 'Only unbound block content-control slots are supported by this template action.'
    throw refusal('NotSupported', message, otherwise(slot, control))
  }
  const roots = rootBlockIds?.length ? rootBlockIds : blockIds
  // One root with three listed blocks means that blocks lie within another block, so the counts
  // differ and the slot is not a plain run of paragraphs.
  if (roots.length !== blockIds.length) {
    throw refusal('UnsafeReplacement', 'Nested content is not a plain template slot.')
  }
  const paragraphs = roots.map((blockId) => findParagraph(document, blockId))
  // Tabs, breaks and bookmarks fail here too, since text is the one kind of child allowed. A
  // paragraph with no children passes.
  const isPlain = (paragraph: ParagraphBlock | undefined): paragraph is ParagraphBlock =>
    paragraph !== undefined && !paragraph.generatedList && paragraph.children.every(({ type }) => type === 'text')
  if (!paragraphs.every(isPlain)) {
    const message = 'Template slots must contain plain paragraphs without fields, pictures or annotations.'
    throw refusal('UnsafeReplacement', message)
  }
  // taken is shared by the slots of one plan and catches two of them that lead to the same
  // paragraph.
  if (roots.some((blockId) => taken.has(blockId))) throw refusal('AmbiguousTarget', 'Template slots overlap.')
  const holdsAny = (other: ContentControl) => other.id !== id && other.blockIds?.some((one) => roots.includes(one))
  // Looks through the controls of the whole document, not just those of the profile, for another
  // one that lists any of these paragraphs.
  if (document.contentControls.some(holdsAny)) {
    throw refusal('BoundaryConflict', 'Nested/overlapping content controls cannot be filled or stripped.')
  }
  const isCommented = document.comments.some(({ range }) =>
    [range?.anchor.blockId, range?.focus.blockId].some((one) => one !== undefined && roots.includes(one)),
  )
  if (isCommented) throw refusal('UnsafeReplacement', 'Template slot has comments.')
  // Done after the last check, so taken holds paragraphs of accepted slots only. planFor reports
  // its size as updatedBlocks.
  for (const blockId of roots) taken.add(blockId)
  return { control, paragraphs }
}

function slotNamed({ slots }: TemplateProfile, key: string): TemplateSlot {
  const slot = slots.find((one) => one.key === key)
  if (slot) return slot
  throw refusal('TargetNotFound', `Template slot not found: ${key}`)
}

function planFor(
  document: WordDocument,
  profileKey: string,
  keys: readonly string[],
  commandsOf: (slot: TemplateSlot, found: ReturnType<typeof plainSlot>, index: number) => readonly DocxCommand[],
  check: (slot: TemplateSlot) => void,
): SemanticPlan {
  const profile = loadTemplateProfile(document, profileKey)
  if (!areUnique(keys)) throw invalid('Duplicate template slot target.')
  const taken = new Set<string>()
  const commands = keys.flatMap((key, index) => {
    const slot = slotNamed(profile, key)
    // Goes before plainSlot, so that a slot of the wrong kind is refused for its kind and not for
    // its content.
    check(slot)
    return commandsOf(slot, plainSlot(document, slot, taken), index)
  })
  // taken is filled while the commands are built, so its size may be read only after flatMap has
  // finished.
  return { commands, result: { updatedBlocks: taken.size, key: profileKey } }
}

export const planTemplateFill: SemanticPlanner = (document, input) => {
  const { profile, slots, mode } = input as unknown as {
    readonly profile: string
    readonly slots: readonly { readonly key: string; readonly paragraphs: readonly string[] }[]
    readonly mode?: 'fillEmpty' | 'replace'
  }
  const keys = slots.map(({ key }) => key)
  return planFor(
    document,
    profile,
    keys,
    (slot, { control, paragraphs }, index) => {
      const { key, role } = slot
      // The index is the slot's place in the request, not in the profile, so it leads to the texts
      // given for this key.
      const texts = slots[index]!.paragraphs
      // Texts replace paragraphs one to one: a slot with two paragraphs takes two texts, and three
      // are refused because no paragraph is added or removed.
      if (texts.length !== paragraphs.length) {
        throw invalid(
          `Slot ${key} requires exactly ${paragraphs.length} paragraphs; structural replacement is not implicit.`,
          otherwise(slot, control),
        )
      }
      // Without a mode, text that is already there is replaced, as with "replace". Paragraphs of
      // nothing but white space count as empty.
      if (mode === 'fillEmpty' && paragraphs.some((paragraph) => paragraphText(paragraph).trim() !== '')) {
        throw refusal('PreconditionFailed', `Slot ${key} is not empty; choose replace explicitly.`)
      }
      const styleId = role && styleRoles(document).find((one) => one.role === role)?.styleId
      if (role && !styleId) throw refusal('StyleRoleUnresolved', `Slot role ${role} is unbound.`)
      // Checked again although binding has checked it, since the style may have been deleted or
      // given another level in the meantime.
      if (styleId) assertStyleRole(document, styleId, role)
      const blockIds = paragraphs.map(({ id }) => id)
      return [
        ...paragraphs.flatMap(({ id: blockId }, at) =>
          setParagraphText(
            { document, flags: new Set(), notes: [], before: [] },
            { blockId, text: texts[at]!, keepLeadingNumber: true },
          ),
        ),
        ...(styleId ? [{ type: 'paragraph.format', blockIds, format: { styleId } } as const] : []),
      ]
    },
    ({ kind }) => {
      if (kind === 'instruction') {
        throw invalid('Instruction slots cannot be filled; use stripInstructions explicitly.')
      }
    },
  )
}

export const planTemplateStripInstructions: SemanticPlanner = (document, input) => {
  const { profile, keys } = input as unknown as { readonly profile: string; readonly keys: readonly string[] }
  return planFor(
    document,
    profile,
    keys,
    (_, { control, paragraphs }) => {
      const places = paragraphs.map(({ id }) => document.blocks.findIndex((block) => block.id === id))
      // For three paragraphs the places must run like 7, 8, 9. A paragraph within a table cell is
      // not among the top-level blocks, gets -1 and is refused.
      if (places.some((place, index) => place < 0 || place !== places[0]! + index)) {
        throw refusal('BoundaryConflict', 'Instruction stripping requires contiguous top-level paragraphs.')
      }
      // When the slot begins the document, the index is -1 and there is no block before it, so
      // just the end is checked.
      const before = document.blocks[places[0]! - 1]
      if (before) assertNoAnnotationSplit(document, before.id)
      assertNoAnnotationSplit(document, paragraphs.at(-1)!.id)
      return [{ type: 'contentControl.delete', id: control.id }]
    },
    ({ kind }) => {
      if (kind !== 'instruction') throw invalid('Only explicitly declared instruction slots may be stripped.')
    },
  )
}

/** What of a template is still to be written. */
export function readTemplateSlots(document: WordDocument, key: string, from = 0, limit = 50) {
  const { slots } = loadTemplateProfile(document, key)
  const items = slots.slice(from, from + limit).map((slot) => {
    const controls = controlsOf(document, slot)
    const control = controls.length === 1 ? controls[0] : undefined
    const isSensitive = control?.binding?.sensitive === true
    // A slot whose control is missing or ambiguous counts as empty here, so a required one still
    // reports needsContent.
    const isEmpty = !control?.blockIds?.some((id) => {
      const paragraph = findParagraph(document, id)
      return paragraph !== undefined && paragraphText(paragraph).trim() !== ''
    })
    const isLocked = control && (hasLockedContents(control) || control.lock === 'sdtLocked')
    // The first matching case wins: a control that is both sensitive and locked is shown as
    // redacted. For sensitive slots the control's id and blocks are left out below and
    // needsContent is false.
    const status =
      controls.length === 0
        ? 'missing'
        : !control
          ? 'ambiguous'
          : isSensitive
            ? 'redacted'
            : isLocked
              ? 'locked'
              : isEmpty
                ? 'empty'
                : 'filled'
    const { required = false, role } = slot
    return {
      key: slot.key,
      kind: slot.kind,
      required,
      ...(role !== undefined && { role }),
      status,
      ...(control && !isSensitive && { controlId: control.id, blockIds: control.blockIds ?? [] }),
      needsContent: !isSensitive && required && isEmpty,
    }
  })
  // With 100 slots and a limit of 50, the first page gives nextFrom 50; the second reaches 100 and
  // gives none. A start past the end returns no items and no nextFrom.
  const next = from + items.length
  return {
    revision: document.revision,
    profile: key,
    total: slots.length,
    from,
    returned: items.length,
    ...(next < slots.length && { nextFrom: next }),
    items,
  }
}
