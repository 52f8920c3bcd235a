/*
 * Holds custom stencils beside those of the host and lets their shapes be added, replaced, edited
 * and removed. A change starts from open, which yields a stencil only while it is unlocked and the
 * editor isn't read-only. It then swaps an altered copy into the catalog and marks the id as dirty
 * with a status message; export clears that mark. Ids come in two forms: the stencil's own, used
 * by the catalog and both sets, and the result of catalogStencilId, which activeStencilId and a
 * preset's stencilId are compared with.
 */
import type { TextIn } from '@/ui/base'
import { computed, type ComputedRef, type Ref, ref, shallowRef } from 'vue'
import { requestFileDelivery } from '@/core/host'
import { presetLook, presetMembers, type ShapePreset, type VsdxShape, type VsdxStencil } from '../../../model'
import { createVssx, loadVssx } from '../../../session'
import { askForText, confirmRemoval } from '../../commands/dialogs'
import { firstShape } from '../../commands/formats'
import type { DiagramEditor } from '../../editor-context'
import { shapeEditing } from '../../geometry/shape-editing'

/** Stencils that people make or bring along. They live in the editor, and leave it as files. */
export interface UserStencils {
  readonly customStencilCatalogs: Readonly<Ref<readonly VsdxStencil[]>>
  /** The one that the panel shows. */
  readonly activeCustomStencil: ComputedRef<VsdxStencil | undefined>
  /** What happened last. */
  readonly stencilStatusMessage: Ref<string>
  /**
   * Takes the stencil's own id, not the one that catalogStencilId makes of it.
   */
  isEditing(id: string): boolean
  /**
   * True from creation or a change until an export has delivered that very state. A fresh import
   * isn't dirty.
   */
  isDirty(id: string): boolean
  startCreateStencil(): Promise<void>
  startRenameStencil(): Promise<void>
  toggleStencilEditing(): void
  /** Makes a shape of the stencil from the selected one. */
  addSelectionToActiveStencil(): void
  /**
   * Id and label stay; all else comes from the selected shape.
   */
  replaceMasterFromSelection(shape: ShapePreset): void
  /** Opens the outline, name and paints of a shape for editing. */
  startEditMaster(shape: ShapePreset): void
  requestDeleteStencil(): Promise<void>
  requestDeleteMaster(shape: ShapePreset): Promise<void>
  importStencilFiles(files: readonly File[]): Promise<void>
  exportCurrentStencil(): Promise<void>
}

export interface UserStencilPlace {
  readonly catalogStencilId: (id: string) => string
  readonly activeStencilId: Ref<string>
  /** Shown once the active stencil is gone. */
  readonly firstId: string
}

/**
 * Each run of other characters becomes one hyphen, so at most one is left to cut at either end:
 * "Pumps (2)" gives "pumps-2". A text without Latin letters or digits gives an empty string, for
 * which callers need a fallback.
 */
const slug = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-|-$/g, '')

/** The text itself, or the first one with a number that nobody has. */
export function uniqueName(text: string, taken: Iterable<string>, numbered: (number: number) => string): string {
  // Names that differ only in case or outer spaces count as the same. With "pumps" and "Pumps (2)"
  // taken, "Pumps" becomes "Pumps (3)".
  const known = new Set(Array.from(taken, (one) => one.trim().toLowerCase()))
  if (!known.has(text.trim().toLowerCase())) return text
  let number = 2
  // Ends only because numbered gives another text for each number; a callback that ignored its
  // argument could loop forever.
  while (known.has(numbered(number).trim().toLowerCase())) number++
  return numbered(number)
}

/**
 * "A/B: plan..." becomes "A-B- plan". A label of nothing but dots comes out empty, so the export
 * has a name to fall back on.
 */
export const safeFileName = (label: string): string =>
  label
    .trim()
    .replaceAll(/[\\/:*?"<>|]+/g, '-')
    .replace(/\.+$/, '')

/** What a shape on a page is as a shape to place. */
function masterFields(shape: VsdxShape): Omit<ShapePreset, 'id' | 'label'> {
  const { shapeType, width, height, geometry, path, connectionPoints, textMargins, textRotation } = shape
  const { fill, stroke, strokeWidth, text = '', textFormat, semanticRole, verticalAlignment, shapeData } = shape
  // A group gets no look of its own; its children are passed on as members instead.
  const look = shape.children?.length ? undefined : presetLook(shape)
  // Sizes are at least 1, so that a flat line doesn't make the aspect ratio zero or infinite.
  // Fields without a value are left out rather than set to undefined. The stroke width is compared
  // with undefined because a width of 0 has to survive.
  return {
    shapeType,
    width: Math.max(1, width),
    height: Math.max(1, height),
    defaultText: text,
    previewAspectRatio: Math.max(1, width) / Math.max(1, height),
    ...(geometry && { geometry }),
    ...(shape.children?.length && { members: presetMembers(shape) }),
    ...(path && { path }),
    ...(semanticRole && { semanticRole }),
    ...(connectionPoints && { connectionPoints }),
    ...(shapeData && { shapeData }),
    ...(textMargins && { textMargins }),
    ...(textRotation && { textRotation }),
    ...(textFormat && { textFormat }),
    ...(verticalAlignment && { verticalAlignment }),
    ...(fill && { fill }),
    ...(stroke && { stroke }),
    ...(strokeWidth !== undefined && { strokeWidth }),
    ...(look && { look }),
  }
}

export function createCustomStencilCatalog(
  editor: DiagramEditor,
  { catalogStencilId, activeStencilId, firstId }: UserStencilPlace,
): UserStencils {
  // These refs are shallow: only assigning a new array or set is noticed, so nothing may be
  // changed in place.
  const customStencilCatalogs = shallowRef<readonly VsdxStencil[]>([])
  const editingStencilIds = shallowRef<ReadonlySet<string>>(new Set())
  const dirtyStencilIds = shallowRef<ReadonlySet<string>>(new Set())
  const stencilStatusMessage = ref('')
  // Undefined while the panel shows a stencil that isn't in this catalog.
  const activeCustomStencil = computed(() =>
    customStencilCatalogs.value.find(({ id }) => catalogStencilId(id) === activeStencilId.value),
  )
  const say = (key: TextIn<'drawing.stencil'>, values?: Readonly<Record<string, unknown>>) =>
    editor.i18n.value.t(`drawing.stencil.${key}`, values)
  const without = (set: ReadonlySet<string>, id: string) => new Set([...set].filter((one) => one !== id))
  const markStencilDirty = (id: string, message: string) => {
    dirtyStencilIds.value = new Set([...dirtyStencilIds.value, id])
    stencilStatusMessage.value = message
  }
  // Puts a new object in the place of the one with the same id, and keeps the order. The export
  // relies on this: it compares objects to learn whether the stencil has changed since.
  const replaceCustomStencil = (next: VsdxStencil) =>
    (customStencilCatalogs.value = customStencilCatalogs.value.map((one) => (one.id === next.id ? next : one)))

  // Host stencils count too, so a custom one can't take the id or label of either kind.
  const known = () => [...editor.host.stencils.value, ...customStencilCatalogs.value]
  const uniqueStencilCatalogId = (id: string) =>
    uniqueName(
      id,
      known().map((one) => one.id),
      (number) => `${id}-${number}`,
    )
  // When renaming, leftOut is the stencil's own id. Its present label would otherwise count as
  // taken, and "Pumps" changed to "pumps" would end up as "pumps (2)".
  const uniqueStencilCatalogLabel = (label: string, leftOut?: string) =>
    uniqueName(
      label,
      known()
        .filter(({ id }) => id !== leftOut)
        .map((one) => one.label),
      (number) => `${label} (${number})`,
    )
  // A stencil that is added is unlocked at once and becomes the active one. The id must be unique
  // by now, as lookups take the first match.
  function add(stencil: VsdxStencil) {
    customStencilCatalogs.value = [...customStencilCatalogs.value, stencil]
    editingStencilIds.value = new Set([...editingStencilIds.value, stencil.id])
    activeStencilId.value = catalogStencilId(stencil.id)
  }
  /** A stencil while it may be changed: that of a shape, which a search may have found, or the active one. */
  const open = (stencilId = activeStencilId.value) => {
    // An undefined stencilId falls back to the active stencil, through the default of the
    // parameter.
    const stencil = customStencilCatalogs.value.find(({ id }) => catalogStencilId(id) === stencilId)
    return stencil && editingStencilIds.value.has(stencil.id) && !editor.isReadOnly.value ? stencil : undefined
  }
  // Empty strings are passed over as well, so the label is never empty as long as the translation
  // isn't.
  const nameOf = ({ name, text, shapeType }: VsdxShape) => name || text || shapeType || say('shape')

  return {
    customStencilCatalogs,
    activeCustomStencil,
    stencilStatusMessage,
    isEditing: (id) => editingStencilIds.value.has(id),
    isDirty: (id) => dirtyStencilIds.value.has(id),
    async startCreateStencil() {
      if (editor.isReadOnly.value) return
      const typed = await askForText(editor, say('nameLabel'), { title: say('new'), value: say('newName') })
      if (!typed?.trim()) return
      const label = uniqueStencilCatalogLabel(typed.trim())
      // A label such as "Насосы" has an empty slug, so the id becomes "stencil", and "stencil-2"
      // for the next one.
      const id = uniqueStencilCatalogId(slug(label) || 'stencil')
      add({ id, label, shapes: [] })
      markStencilDirty(id, say('created', { name: label }))
    },
    async startRenameStencil() {
      const stencil = open()
      if (!stencil) return
      const typed = await askForText(editor, say('nameLabel'), { title: say('rename'), value: stencil.label })
      if (!typed?.trim() || !open()) return
      // Only the label changes. The id stays, so the sets and the active id still find the
      // stencil.
      const label = uniqueStencilCatalogLabel(typed.trim(), stencil.id)
      replaceCustomStencil({ ...open()!, label })
      markStencilDirty(stencil.id, say('renamed', { name: label }))
    },
    toggleStencilEditing() {
      // Doesn't go through open, which would not find a locked stencil and so could never unlock
      // one.
      const { value: stencil } = activeCustomStencil
      if (!stencil || editor.isReadOnly.value) return
      const { id, label: name } = stencil
      const wasOpen = editingStencilIds.value.has(id)
      editingStencilIds.value = wasOpen
        ? without(editingStencilIds.value, id)
        : new Set([...editingStencilIds.value, id])
      stencilStatusMessage.value = say(wasOpen ? 'protected' : 'editable', { name })
    },
    addSelectionToActiveStencil() {
      const stencil = open()
      const shape = firstShape(editor)
      if (!stencil || !shape) return
      const label = nameOf(shape)
      const base = slug(label) || 'master'
      const ids = stencil.shapes.map(({ id }) => id)
      // Ids need to be unique within this stencil only, and labels may repeat: adding "Pay" twice
      // gives the ids "pay" and "pay-2", both labelled "Pay".
      const id = uniqueName(base, ids, (number) => `${base}-${number}`)
      replaceCustomStencil({ ...stencil, shapes: [...stencil.shapes, { id, label, ...masterFields(shape) }] })
      markStencilDirty(stencil.id, say('added', { shape: label, name: stencil.label }))
    },
    replaceMasterFromSelection({ id, label, stencilId }) {
      const stencil = open(stencilId)
      const shape = firstShape(editor)
      if (!stencil || !shape) return
      const next = { id, label, ...masterFields(shape) }
      replaceCustomStencil({ ...stencil, shapes: stencil.shapes.map((one) => (one.id === id ? next : one)) })
      markStencilDirty(stencil.id, say('updatedFromSelection', { shape: label }))
    },
    // Only a shape of an unlocked stencil can be edited; for others the lookup finds no original
    // and nothing opens.
    startEditMaster(shape) {
      const { id: stencilId, shapes } = open(shape.stencilId) ?? {}
      const original = shapes?.find(({ id }) => id === shape.id)
      if (!original) return
      shapeEditing(editor).editMaster(original, (done) => {
        // Looked up again, since the stencil may have been altered or deleted while the shape was
        // being edited. Spreading the earlier object would undo what was changed in between.
        const stencil = customStencilCatalogs.value.find(({ id }) => id === stencilId)
        if (!stencil) return
        // The original id wins over whatever the editing hands back, or the map below would not
        // find the shape to replace.
        const next = { ...done, id: original.id }
        replaceCustomStencil({ ...stencil, shapes: stencil.shapes.map((one) => (one.id === next.id ? next : one)) })
        markStencilDirty(stencil.id, say('updated', { shape: next.label }))
      })
    },
    async requestDeleteStencil() {
      const stencil = open()
      if (!stencil || !(await confirmRemoval(editor, say('confirmDelete', { name: stencil.label })))) return
      customStencilCatalogs.value = customStencilCatalogs.value.filter(({ id }) => id !== stencil.id)
      // The id is free again after this. Left in the sets, it would make a later stencil with the
      // same id start with the old marks.
      editingStencilIds.value = without(editingStencilIds.value, stencil.id)
      dirtyStencilIds.value = without(dirtyStencilIds.value, stencil.id)
      activeStencilId.value = firstId
      stencilStatusMessage.value = say('deleted', { name: stencil.label })
    },
    async requestDeleteMaster({ id, label, stencilId }) {
      if (!open(stencilId) || !(await confirmRemoval(editor, say('confirmDelete', { name: label })))) return
      // The first check spares a question about a locked stencil. This second one is needed
      // because the stencil may have been locked, changed or removed while the dialog was open.
      const stencil = open(stencilId)
      if (!stencil) return
      replaceCustomStencil({ ...stencil, shapes: stencil.shapes.filter((one) => one.id !== id) })
      markStencilDirty(stencil.id, say('deleted', { name: label }))
    },
    async importStencilFiles(files) {
      // One file after the other, so that each name is checked against the stencils added before
      // it. The last one read ends up active.
      for (const file of files) {
        if (editor.isReadOnly.value) return
        stencilStatusMessage.value = say('loading')
        try {
          const read = await loadVssx(file, file.name)
          // "Pumps.vssx" is labelled "Pumps". The label inside the file serves only when nothing
          // is left of the file name.
          const label = uniqueStencilCatalogLabel(file.name.replace(/\.vss[xm]$/i, '') || read.label)
          add({ ...read, id: uniqueStencilCatalogId(read.id), label })
          stencilStatusMessage.value = say('imported', { name: label, count: read.shapes.length })
        } catch (error) {
          // Otherwise the message about loading would stay after a failure.
          stencilStatusMessage.value = ''
          editor.fail(error)
        }
      }
    },
    async exportCurrentStencil() {
      // Also works for a locked stencil or in a read-only editor, as exporting changes no content.
      const { value: stencil } = activeCustomStencil
      if (!stencil) return
      try {
        const blob = new Blob([await createVssx(stencil)], { type: 'application/vnd.ms-visio.stencil' })
        const fileName = `${safeFileName(stencil.label) || say('newName')}.vssx`
        await requestFileDelivery({ blob, fileName, intent: 'export' })
        // Changes made meanwhile are in no file yet.
        if (!customStencilCatalogs.value.includes(stencil)) return
        // Reached only after delivery has succeeded, so a failed export leaves the stencil dirty.
        dirtyStencilIds.value = without(dirtyStencilIds.value, stencil.id)
        stencilStatusMessage.value = say('saved', { name: stencil.label })
      } catch (error) {
        // An AbortError is passed over in silence, and the stencil keeps its mark.
        if (!(error instanceof Error && error.name === 'AbortError')) {
          editor.fail(error)
        }
      }
    },
  }
}
