import { computed, type ComputedRef, type Ref, ref, shallowRef } from 'vue'
import { requestFileDelivery } from '@/core/host'
import { failureText } from '@/ui/base'
import type { ShapePreset, VsdxShape, VsdxStencil } from '../../../model'
import { createVssx, loadVssx } from '../../../session'
import { askForText, confirmRemoval } from '../../commands/dialogs'
import { firstShape } from '../../commands/formats'
import type { DiagramEditor } from '../../editor-context'

/** Stencils that people make or bring along. They live in the editor, and leave it as files. */
export interface UserStencils {
  readonly stencils: Readonly<Ref<readonly VsdxStencil[]>>
  /** The one that the panel shows. */
  readonly active: ComputedRef<VsdxStencil | undefined>
  /** What happened last. */
  readonly status: Ref<string>
  isEditing(id: string): boolean
  isDirty(id: string): boolean
  create(): Promise<void>
  rename(): Promise<void>
  toggleEditing(): void
  /** Makes a shape of the stencil from the selected one. */
  addSelection(): void
  replaceFromSelection(shape: ShapePreset): void
  renameShape(shape: ShapePreset): Promise<void>
  remove(): Promise<void>
  removeShape(shape: ShapePreset): Promise<void>
  importFiles(files: readonly File[]): Promise<void>
  save(): Promise<void>
}

export interface UserStencilPlace {
  readonly catalogStencilId: (id: string) => string
  readonly activeId: Ref<string>
  /** Shown once the active stencil is gone. */
  readonly firstId: string
}

const slug = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-|-$/g, '')

/** The text itself, or the first one with a number that nobody has. */
export function uniqueName(text: string, taken: Iterable<string>, numbered: (number: number) => string): string {
  const known = new Set(Array.from(taken, (one) => one.trim().toLowerCase()))
  if (!known.has(text.trim().toLowerCase())) return text
  let number = 2
  while (known.has(numbered(number).trim().toLowerCase())) number++
  return numbered(number)
}

export const safeFileName = (label: string): string =>
  label
    .trim()
    .replaceAll(/[\\/:*?"<>|]+/g, '-')
    .replace(/\.+$/, '')

/** What a shape on a page is as a shape to place. */
function masterFields(shape: VsdxShape): Omit<ShapePreset, 'id' | 'label'> {
  const { shapeType, width, height, geometry, path, connectionPoints, textMargins, textRotation } = shape
  const { fill, stroke, strokeWidth, text = '' } = shape
  return {
    shapeType,
    width: Math.max(1, width),
    height: Math.max(1, height),
    defaultText: text,
    previewAspectRatio: Math.max(1, width) / Math.max(1, height),
    ...(geometry && { geometry }),
    ...(path && { path }),
    ...(connectionPoints && { connectionPoints }),
    ...(textMargins && { textMargins }),
    ...(textRotation && { textRotation }),
    ...(fill && { fill }),
    ...(stroke && { stroke }),
    ...(strokeWidth !== undefined && { strokeWidth }),
  }
}

export function createUserStencils(
  editor: DiagramEditor,
  { catalogStencilId, activeId, firstId }: UserStencilPlace,
): UserStencils {
  const stencils = shallowRef<readonly VsdxStencil[]>([])
  const editing = shallowRef<ReadonlySet<string>>(new Set())
  const dirty = shallowRef<ReadonlySet<string>>(new Set())
  const status = ref('')
  const active = computed(() => stencils.value.find(({ id }) => catalogStencilId(id) === activeId.value))
  const say = (key: string, values?: Readonly<Record<string, unknown>>) =>
    editor.i18n.value.t(`drawing.stencil.${key}`, values)
  const without = (set: ReadonlySet<string>, id: string) => new Set([...set].filter((one) => one !== id))
  const markDirty = (id: string, message: string) => {
    dirty.value = new Set([...dirty.value, id])
    status.value = message
  }
  const replace = (next: VsdxStencil) =>
    (stencils.value = stencils.value.map((one) => (one.id === next.id ? next : one)))

  const known = () => [...editor.host.stencils.value, ...stencils.value]
  const uniqueId = (id: string) =>
    uniqueName(
      id,
      known().map((one) => one.id),
      (number) => `${id}-${number}`,
    )
  const uniqueLabel = (label: string, leftOut?: string) =>
    uniqueName(
      label,
      known()
        .filter(({ id }) => id !== leftOut)
        .map((one) => one.label),
      (number) => `${label} (${number})`,
    )
  function add(stencil: VsdxStencil) {
    stencils.value = [...stencils.value, stencil]
    editing.value = new Set([...editing.value, stencil.id])
    activeId.value = catalogStencilId(stencil.id)
  }
  /** The active stencil while it may be changed. */
  const open = () => {
    const { value: stencil } = active
    return stencil && editing.value.has(stencil.id) && !editor.isReadOnly.value ? stencil : undefined
  }
  const nameOf = ({ name, text, shapeType }: VsdxShape) => name || text || shapeType || say('shape')

  return {
    stencils,
    active,
    status,
    isEditing: (id) => editing.value.has(id),
    isDirty: (id) => dirty.value.has(id),
    async create() {
      if (editor.isReadOnly.value) return
      const typed = await askForText(editor, say('nameLabel'), { title: say('new'), value: say('newName') })
      if (!typed?.trim()) return
      const label = uniqueLabel(typed.trim())
      const id = uniqueId(slug(label) || 'stencil')
      add({ id, label, shapes: [] })
      markDirty(id, say('created', { name: label }))
    },
    async rename() {
      const stencil = open()
      if (!stencil) return
      const typed = await askForText(editor, say('nameLabel'), { title: say('rename'), value: stencil.label })
      if (!typed?.trim() || !open()) return
      const label = uniqueLabel(typed.trim(), stencil.id)
      replace({ ...open()!, label })
      markDirty(stencil.id, say('renamed', { name: label }))
    },
    toggleEditing() {
      const { value: stencil } = active
      if (!stencil || editor.isReadOnly.value) return
      const { id, label: name } = stencil
      const wasOpen = editing.value.has(id)
      editing.value = wasOpen ? without(editing.value, id) : new Set([...editing.value, id])
      status.value = say(wasOpen ? 'protected' : 'editable', { name })
    },
    addSelection() {
      const stencil = open()
      const shape = firstShape(editor)
      if (!stencil || !shape) return
      const label = nameOf(shape)
      const base = slug(label) || 'master'
      const ids = stencil.shapes.map(({ id }) => id)
      const id = uniqueName(base, ids, (number) => `${base}-${number}`)
      replace({ ...stencil, shapes: [...stencil.shapes, { id, label, ...masterFields(shape) }] })
      markDirty(stencil.id, say('added', { shape: label, name: stencil.label }))
    },
    replaceFromSelection({ id, label }) {
      const stencil = open()
      const shape = firstShape(editor)
      if (!stencil || !shape) return
      const next = { id, label, ...masterFields(shape) }
      replace({ ...stencil, shapes: stencil.shapes.map((one) => (one.id === id ? next : one)) })
      markDirty(stencil.id, say('updated', { shape: label }))
    },
    async renameShape({ id, label }) {
      if (!open()) return
      const typed = await askForText(editor, say('nameLabel'), { title: say('renameShape'), value: label })
      const stencil = open()
      if (!typed?.trim() || !stencil) return
      const shapes = stencil.shapes.map((one) => (one.id === id ? { ...one, label: typed.trim() } : one))
      replace({ ...stencil, shapes })
      markDirty(stencil.id, say('updated', { shape: typed.trim() }))
    },
    async remove() {
      const stencil = open()
      if (!stencil || !(await confirmRemoval(editor, say('confirmDelete', { name: stencil.label })))) return
      stencils.value = stencils.value.filter(({ id }) => id !== stencil.id)
      editing.value = without(editing.value, stencil.id)
      dirty.value = without(dirty.value, stencil.id)
      activeId.value = firstId
      status.value = say('deleted', { name: stencil.label })
    },
    async removeShape({ id, label }) {
      if (!open() || !(await confirmRemoval(editor, say('confirmDelete', { name: label })))) return
      const stencil = open()
      if (!stencil) return
      replace({ ...stencil, shapes: stencil.shapes.filter((one) => one.id !== id) })
      markDirty(stencil.id, say('deleted', { name: label }))
    },
    async importFiles(files) {
      for (const file of files) {
        if (editor.isReadOnly.value) return
        try {
          const read = await loadVssx(file, file.name)
          const label = uniqueLabel(file.name.replace(/\.vss[xm]$/i, '') || read.label)
          add({ ...read, id: uniqueId(read.id), label })
          status.value = say('imported', { name: label, count: read.shapes.length })
        } catch (error) {
          editor.notify(failureText(editor.i18n.value, error, 'vsdx'))
        }
      }
    },
    async save() {
      const { value: stencil } = active
      if (!stencil) return
      try {
        const blob = new Blob([await createVssx(stencil)], { type: 'application/vnd.ms-visio.stencil' })
        const fileName = `${safeFileName(stencil.label) || say('newName')}.vssx`
        await requestFileDelivery({ blob, fileName, intent: 'export' })
        // Changes made meanwhile are in no file yet.
        if (!stencils.value.includes(stencil)) return
        dirty.value = without(dirty.value, stencil.id)
        status.value = say('saved', { name: stencil.label })
      } catch (error) {
        if (!(error instanceof Error && error.name === 'AbortError')) {
          editor.notify(failureText(editor.i18n.value, error, 'vsdx'))
        }
      }
    },
  }
}
