/*
 * Gathers the shapes that one editor can place, from built-in stencils, the open drawing, the host
 * and people's own catalogs, and offers them by tab or by search. Tabs and presets are computed
 * apart and meet through the stencil id. Built-in shapes are loaded when their stencil becomes
 * active or a search begins, while the drawing's own are read whenever the session changes. The
 * library also gives the session a normalizer that looks up connection points among these shapes.
 */
import { computed, type ComputedRef, type Ref, ref, shallowRef, watch } from 'vue'
import { failureText, fetchedAhead, type IconName } from '@/ui/base'
import type { ShapePreset, VsdxShape, VsdxStencil } from '../../../model'
import { normalizeVsdxConnectionPoints, type VsdxKernelEditorSession } from '../../../session'
import {
  BUILT_IN_STENCIL_PRESETS,
  loadStencilShapes,
  STENCIL_TILES,
  type StencilIconPath,
  stencilShapesIn,
  stencilText,
} from '../../../stencils'
import { perEditor } from '../../commands/per-editor'
import { type UserStencils, createCustomStencilCatalog } from './user-stencils'

/** An entry of the rail. */
export interface StencilTab {
  readonly id: string
  readonly label: string
  readonly icon: IconName
  /** A picture in place of the icon. */
  readonly iconPaths?: readonly StencilIconPath[]
  /**
   * Left out for built-in stencils.
   */
  readonly kind?: 'document' | 'host' | 'custom'
  /** Of people's own stencils: they can be changed at the moment, and have changes that no file holds. */
  readonly editing?: boolean
  readonly dirty?: boolean
}

/** Every shape that can be placed: ours, the drawing's own, the host's, and stencils that people make. */
export interface StencilLibrary {
  readonly shapeStencils: ComputedRef<readonly StencilTab[]>
  /**
   * May name a stencil that is gone; `activeStencil` then falls back to the first tab.
   */
  readonly activeStencilId: Ref<string>
  readonly activeStencil: ComputedRef<StencilTab>
  readonly shapeSearch: Ref<string>
  /** Those of the active stencil, or all that match the search. */
  readonly filteredShapePresets: ComputedRef<readonly ShapePreset[]>
  readonly activeStencilLoading: ComputedRef<boolean>
  readonly user: UserStencils
  selectStencil(id: string): void
}

export const FIRST_STENCIL = 'basic-flowchart'
const DOCUMENT = 'document'

// Runs once when the module is loaded, not once per editor.
for (const { id } of STENCIL_TILES) fetchedAhead(() => loadStencilShapes(id))

/**
 * The prefix keeps catalogs apart from built-in ids and from `document`: a catalog called
 * `basic-flowchart` becomes `catalog:basic-flowchart`.
 */
const catalogStencilId = (id: string) => `catalog:${encodeURIComponent(id)}`

/** Hosts may leave out how large their shapes are. */
const asPresets = ({ id, shapes }: VsdxStencil): readonly ShapePreset[] =>
  shapes.map(({ width = 140, height = 70, ...shape }) => ({
    ...shape,
    width,
    height,
    stencilId: catalogStencilId(id),
    icon: 'shape',
  }))

export const stencilLibrary = perEditor((editor): StencilLibrary => {
  const activeStencilId = ref(FIRST_STENCIL)
  const shapeSearch = ref('')
  // Shallow refs notice a new value, not a change inside it, so lists and sets here are replaced
  // instead of being added to.
  const loadedVisioShapes = shallowRef<readonly ShapePreset[]>(BUILT_IN_STENCIL_PRESETS)
  const loadingStencilIds = shallowRef<ReadonlySet<string>>(new Set())
  const locale = computed(() => editor.i18n.value.locale)

  const documentShapePresets = shallowRef<readonly ShapePreset[]>([])
  async function readDocumentStencil(session: VsdxKernelEditorSession | undefined) {
    // Emptied before the wait, so shapes of the previous drawing aren't offered while the next one
    // is read.
    documentShapePresets.value = []
    try {
      const { shapes = [] } = (await session?.documentStencil()) ?? {}
      // Another drawing may have been opened during the wait; a late answer must not overwrite its
      // shapes.
      if (editor.session.value !== session) return
      // Whatever stencil the shapes name, they are filed under the one tab for the drawing.
      documentShapePresets.value = shapes.map((shape) => ({ ...shape, stencilId: DOCUMENT }))
    } catch (error) {
      // A drawing that was closed meanwhile needs none.
      if (editor.session.value === session) editor.notify(failureText(editor.i18n.value, error, 'vsdx'))
    }
  }
  watch(editor.session, (session) => void readDocumentStencil(session), { immediate: true })
  const user = createCustomStencilCatalog(editor, {
    catalogStencilId,
    activeStencilId,
    firstId: FIRST_STENCIL,
  })

  // Can be called repeatedly: a stencil that is loaded, on its way or not built in is passed over.
  // A failed one leaves no shapes and no loading mark behind, so the next call tries again.
  async function ensureVisioStencilLoaded(id: string) {
    const isKnown = loadedVisioShapes.value.some(({ stencilId }) => stencilId === id)
    if (isKnown || loadingStencilIds.value.has(id) || !STENCIL_TILES.some((tile) => tile.id === id)) return
    loadingStencilIds.value = new Set([...loadingStencilIds.value, id])
    try {
      const shapes = await loadStencilShapes(id)
      loadedVisioShapes.value = [...loadedVisioShapes.value, ...shapes]
    } catch (error) {
      editor.notify(failureText(editor.i18n.value, error, 'vsdx'))
    } finally {
      // Starts from the current set, because other stencils may have begun or finished loading
      // during the wait.
      loadingStencilIds.value = new Set([...loadingStencilIds.value].filter((one) => one !== id))
    }
  }
  watch(activeStencilId, (id) => void ensureVisioStencilLoaded(id), { immediate: true })
  // Who opens or makes a stencil wants to see its shapes.
  watch(activeStencilId, () => (shapeSearch.value = ''))
  // A search is for all shapes, also for those that nobody has looked at yet.
  watch(shapeSearch, (text) => text.trim() && STENCIL_TILES.forEach(({ id }) => void ensureVisioStencilLoaded(id)))

  // This order also ranks search results, and its first entry is the fallback when the active
  // stencil disappears.
  const shapeStencils = computed((): readonly StencilTab[] => [
    ...STENCIL_TILES.map(({ id, label, iconPaths }) => ({
      id,
      label: stencilText(label, locale.value),
      icon: 'shape' as const,
      iconPaths,
    })),
    ...(documentShapePresets.value.length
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
    ...user.customStencilCatalogs.value.map(({ id, label }) => {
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
  const order = computed(() => new Map(shapeStencils.value.map(({ id }, place) => [id, place])))
  const catalogShapePresets = computed(() =>
    [...editor.host.stencils.value, ...user.customStencilCatalogs.value].flatMap(asPresets),
  )
  const all = computed(() => [
    ...stencilShapesIn(locale.value, loadedVisioShapes.value),
    ...documentShapePresets.value,
    ...catalogShapePresets.value,
  ])

  // A shape matches a preset by stencil and master id together, or by the master's GUID. The
  // checks for undefined keep a shape without these from matching presets that lack them too.
  const connectionPointsOf = ({ sourceStencilId, sourceMasterId, sourceMasterGuid }: VsdxShape) =>
    all.value.find(
      (preset) =>
        (sourceStencilId !== undefined &&
          sourceMasterId !== undefined &&
          preset.sourceStencilId === sourceStencilId &&
          preset.sourceMasterId === sourceMasterId) ||
        (sourceMasterGuid !== undefined && preset.sourceMasterGuid === sourceMasterGuid),
    )?.connectionPoints
  // Whoever adds a shape of a stencil need not know where connectors hold on to it.
  watch(
    editor.session,
    (session) =>
      session?.setTransactionNormalizer((actions) =>
        normalizeVsdxConnectionPoints(session, actions, connectionPointsOf),
      ),
    { immediate: true },
  )

  /** A stencil may go with its drawing or with its host. */
  const activeStencil = computed(
    () => shapeStencils.value.find(({ id }) => id === activeStencilId.value) ?? shapeStencils.value[0]!,
  )

  return {
    shapeStencils,
    activeStencilId,
    activeStencil,
    shapeSearch,
    filteredShapePresets: computed(() => {
      const wanted = shapeSearch.value.trim().toLowerCase()
      // Uses the tab after the fallback, so the shapes shown belong to the tab that is shown even
      // if the chosen id is gone.
      if (!wanted) return all.value.filter(({ stencilId }) => stencilId === activeStencil.value.id)
      const place = ({ stencilId = '' }: ShapePreset) => order.value.get(stencilId) ?? 0
      // Label and shape type are joined by a line break, so a search can't match across the two.
      // The sort is stable: within a stencil, shapes keep their order.
      return all.value
        .filter(({ label, shapeType }) => `${label}\n${shapeType}`.toLowerCase().includes(wanted))
        .toSorted((a, b) => place(a) - place(b))
    }),
    activeStencilLoading: computed(() =>
      shapeSearch.value.trim() ? loadingStencilIds.value.size > 0 : loadingStencilIds.value.has(activeStencil.value.id),
    ),
    user,
    // Choosing the stencil that is already active doesn't trigger the watchers, so the search is
    // cleared and the loading requested here as well.
    selectStencil(id) {
      activeStencilId.value = id
      shapeSearch.value = ''
      // The connection may be back since it was first chosen.
      void ensureVisioStencilLoaded(id)
    },
  }
})
