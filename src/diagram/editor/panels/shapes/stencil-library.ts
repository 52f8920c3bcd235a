import { computed, type ComputedRef, type Ref, ref, shallowRef, watch } from 'vue'
import { failureText, type IconName } from '@/ui/base'
import type { ShapePreset, VsdxStencil } from '../../../model'
import {
  BUILT_IN_STENCIL_PRESETS,
  loadStencilShapes,
  STENCIL_TILES,
  type StencilIconPath,
  stencilShapesIn,
  stencilText,
} from '../../../stencils'
import { perEditor } from '../../commands/per-editor'
import { type UserStencils, createUserStencils } from './user-stencils'

/** An entry of the rail. */
export interface StencilTab {
  readonly id: string
  readonly label: string
  readonly icon: IconName
  /** A picture in place of the icon. */
  readonly iconPaths?: readonly StencilIconPath[]
  readonly kind?: 'document' | 'host' | 'custom'
  /** Of people's own stencils: they can be changed at the moment, and have changes that no file holds. */
  readonly editing?: boolean
  readonly dirty?: boolean
}

/** Every shape that can be placed: ours, the drawing's own, the host's, and stencils that people make. */
export interface StencilLibrary {
  readonly tabs: ComputedRef<readonly StencilTab[]>
  readonly activeId: Ref<string>
  readonly active: ComputedRef<StencilTab>
  readonly search: Ref<string>
  /** Those of the active stencil, or all that match the search. */
  readonly shapes: ComputedRef<readonly ShapePreset[]>
  readonly isLoading: ComputedRef<boolean>
  readonly user: UserStencils
  select(id: string): void
}

export const FIRST_STENCIL = 'basic-flowchart'
const DOCUMENT = 'document'

const catalogStencilId = (id: string) => `catalog:${encodeURIComponent(id)}`

const asPresets = ({ id, shapes }: VsdxStencil): readonly ShapePreset[] =>
  shapes.map((shape) => ({ ...shape, stencilId: catalogStencilId(id), icon: 'shape' }))

export const stencilLibrary = perEditor((editor): StencilLibrary => {
  const activeId = ref(FIRST_STENCIL)
  const search = ref('')
  const loaded = shallowRef<readonly ShapePreset[]>(BUILT_IN_STENCIL_PRESETS)
  const loading = shallowRef<ReadonlySet<string>>(new Set())
  const locale = computed(() => editor.i18n.value.locale)

  const documentShapes = computed((): readonly ShapePreset[] => {
    const { value: session } = editor.session
    if (!session) return []
    return session.documentStencil().shapes.map((shape) => ({ ...shape, stencilId: DOCUMENT }))
  })
  const user = createUserStencils(editor, {
    catalogStencilId,
    activeId,
    firstId: FIRST_STENCIL,
  })

  async function load(id: string) {
    const isKnown = loaded.value.some(({ stencilId }) => stencilId === id)
    if (isKnown || loading.value.has(id) || !STENCIL_TILES.some((tile) => tile.id === id)) return
    loading.value = new Set([...loading.value, id])
    try {
      const shapes = await loadStencilShapes(id)
      loaded.value = [...loaded.value, ...shapes]
    } catch (error) {
      editor.notify(failureText(editor.i18n.value, error, 'vsdx'))
    } finally {
      loading.value = new Set([...loading.value].filter((one) => one !== id))
    }
  }
  watch(activeId, (id) => void load(id), { immediate: true })
  // A search is for all shapes, also for those that nobody has looked at yet.
  watch(search, (text) => text.trim() && STENCIL_TILES.forEach(({ id }) => void load(id)))

  const tabs = computed((): readonly StencilTab[] => [
    ...STENCIL_TILES.map(({ id, label, iconPaths }) => ({
      id,
      label: stencilText(label, locale.value),
      icon: 'shape' as const,
      iconPaths,
    })),
    ...(documentShapes.value.length
      ? [
          {
            id: DOCUMENT,
            label: editor.i18n.value.t('drawing.stencil.document'),
            icon: 'session-file' as const,
            kind: 'document' as const,
          },
        ]
      : []),
    ...editor.host.stencils.value.map(({ id, label }) => ({
      id: catalogStencilId(id),
      label,
      icon: 'shape-gallery' as const,
      kind: 'host' as const,
    })),
    ...user.stencils.value.map(({ id, label }) => {
      const editing = user.isEditing(id)
      return {
        id: catalogStencilId(id),
        label,
        icon: editing ? ('unlock' as const) : ('lock' as const),
        kind: 'custom' as const,
        editing,
        dirty: user.isDirty(id),
      }
    }),
  ])
  const order = computed(() => new Map(tabs.value.map(({ id }, place) => [id, place])))
  const all = computed(() => [
    ...stencilShapesIn(locale.value, loaded.value),
    ...documentShapes.value,
    ...editor.host.stencils.value.flatMap(asPresets),
    ...user.stencils.value.flatMap(asPresets),
  ])

  return {
    tabs,
    activeId,
    active: computed(() => tabs.value.find(({ id }) => id === activeId.value) ?? tabs.value[0]!),
    search,
    shapes: computed(() => {
      const wanted = search.value.trim().toLowerCase()
      if (!wanted) return all.value.filter(({ stencilId }) => stencilId === activeId.value)
      const place = ({ stencilId = '' }: ShapePreset) => order.value.get(stencilId) ?? 0
      return all.value
        .filter(({ label, shapeType }) => `${label}\n${shapeType}`.toLowerCase().includes(wanted))
        .toSorted((a, b) => place(a) - place(b))
    }),
    isLoading: computed(() => (search.value.trim() ? loading.value.size > 0 : loading.value.has(activeId.value))),
    user,
    select(id) {
      activeId.value = id
      search.value = ''
    },
  }
})
