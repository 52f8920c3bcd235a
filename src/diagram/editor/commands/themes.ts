import type { TextIn } from '@/ui/base'
import { computed, type ComputedRef, type Ref, ref } from 'vue'
import { type RibbonGalleryItem, themeRow, tint, tintShares } from '@/ui/ribbon'
import type { VsdxAction, VsdxElement, VsdxPage, VsdxPageTheme, VsdxTheme } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { VSDX_BUILT_IN_THEMES } from './built-in-themes'
import { perEditor } from './per-editor'
import { textOn } from './tints'

const SLOTS = ['dk1', 'lt1', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6', 'dk2', 'lt2']
/** What things on a page without a theme are painted with. */
const PLAIN: Readonly<Record<string, string>> = {
  dk1: '000000',
  lt1: 'FFFFFF',
  accent1: '4472C4',
  accent2: 'ED7D31',
  accent3: 'A5A5A5',
  accent4: 'FFC000',
  accent5: '5B9BD5',
}

/** The theme and its variant that a page wears; no theme at all looks plain. */
export interface ThemeLook {
  readonly theme?: VsdxTheme
  readonly variant: number
}

/** Six digits by slot. */
export function colorsOf({ theme, variant }: ThemeLook): ReadonlyMap<string, string> {
  const own = theme?.colorVariants.find(({ index }) => index === variant)?.colors ?? []
  const base = theme?.colors ?? PLAIN
  return new Map(
    SLOTS.flatMap((slot, place) => {
      const color = own[place] ?? base[slot]
      return color && /^[\da-f]{6}$/i.test(color) ? [[slot, color] as const] : []
    }),
  )
}

/** New colours by the old ones, which are written in small letters. */
export function variantColors(from: ThemeLook, to: ThemeLook): ReadonlyMap<string, string> {
  const [colors, next] = [colorsOf(from), colorsOf(to)]
  const map = new Map<string, string>()
  const note = (old: string, now: string) => map.has(old.toLowerCase()) || map.set(old.toLowerCase(), now)
  const pairs = Array.from(colors).flatMap(([slot, color]) => {
    const now = next.get(slot)
    return now ? [[`#${color}`, `#${now}`] as const] : []
  })
  for (const [old, now] of pairs) note(old, now)
  // Tints may be another colour of the theme, and so may the greys that pickers offer where it has none.
  const rows = [colors, next].map((look) => themeRow(Object.fromEntries(look)))
  const offered = rows[0]!.map((old, place) => [old, rows[1]![place]!] as const)
  for (const some of [pairs, offered]) {
    for (const [old, now] of some) for (const share of [0, ...tintShares]) note(tint(old, share), tint(now, share))
  }
  return map
}

const COLOR_FIELDS = new Set(['fill', 'stroke', 'color', 'background', 'fillBackground', 'textBackground'])

/** The record with its colours changed, wherever they stand in it; the same record when none is. */
export function recolour<T>(record: T, colors: ReadonlyMap<string, string>): T {
  if (Array.isArray(record)) {
    const next = record.map((one: unknown) => recolour(one, colors))
    return next.some((one, index) => one !== record[index]) ? (next as T) : record
  }
  if (typeof record !== 'object' || record === null) return record
  const changes: Record<string, unknown> = {}
  for (const [name, value] of Object.entries(record)) {
    const next =
      typeof value === 'string'
        ? COLOR_FIELDS.has(name)
          ? (colors.get(value.toLowerCase()) ?? value)
          : value
        : (recolour(value, colors) as unknown)
    if (next !== value) changes[name] = next
  }
  return Object.keys(changes).length ? { ...record, ...changes } : record
}

/** The element in other colours. Words that were chosen to be read on its fill can be read on the new one. */
export function repaint<T extends VsdxElement>(element: T, colors: ReadonlyMap<string, string>): T {
  const next = recolour(element, colors)
  if (next.kind !== 'shape' || element.kind !== 'shape' || next.fill === element.fill) return next
  const [before, now] = [element.fill, next.fill].map((fill) =>
    /^#[\da-f]{6}$/i.test(fill ?? '') ? textOn(fill!) : '',
  )
  if (!before || !now || before === now) return next
  const { textFormat, textRuns } = element
  const words = recolour({ textFormat, textRuns }, new Map([[before.toLowerCase(), now]]))
  return words.textFormat === textFormat && words.textRuns === textRuns ? next : { ...next, ...words }
}

/** Repaints elements that name no theme in the file, but wear the colours of one. */
function recolouringActions(
  page: VsdxPage,
  elements: readonly VsdxElement[],
  colors: ReadonlyMap<string, string>,
): VsdxAction[] {
  return elements.flatMap((element): VsdxAction[] => {
    const next = repaint(element, colors)
    if (next === element) return []
    const changed = (Object.keys(next) as (keyof VsdxElement)[]).filter((name) => next[name] !== element[name])
    const changes = Object.fromEntries(changed.map((name) => [name, next[name]]))
    return [{ type: 'element.update', pageId: page.id, elementId: element.id, changes }]
  })
}

/** All sides of a theme together: files name them one by one. */
const wholeTheme = (index: number): VsdxPageTheme => ({
  themeIndex: index,
  colorSchemeIndex: index,
  effectSchemeIndex: index,
  connectorSchemeIndex: index,
  fontSchemeIndex: index,
})

export interface ThemeControls {
  /** The variant of the current theme that the page wears for a moment, as long as the pointer rests on it. */
  readonly previewThemeVariantIndex: Ref<number | undefined>
  readonly availableThemes: ComputedRef<readonly VsdxTheme[]>
  readonly activeTheme: ComputedRef<VsdxTheme | undefined>
  readonly themeGalleryItems: ComputedRef<readonly RibbonGalleryItem[]>
  readonly activeThemeGalleryId: ComputedRef<string>
  readonly themeVariantItems: ComputedRef<readonly RibbonGalleryItem[]>
  readonly activeThemeVariantId: ComputedRef<string>
  /** The colours that the current page offers, six digits by slot. */
  readonly colors: ComputedRef<ReadonlyMap<string, string>>
  /** From plain colours to those that new things take on the current page. */
  readonly newColors: ComputedRef<ReadonlyMap<string, string>>
  /** The page in that variant. */
  readonly tried: ComputedRef<VsdxPage | undefined>
  selectThemeGalleryItem(item: Pick<RibbonGalleryItem, 'id'>): void
  previewThemeVariant(item: Pick<RibbonGalleryItem, 'id'>): void
  clearThemeVariantPreview(): void
  selectThemeVariant(item: Pick<RibbonGalleryItem, 'id'>): void
}

export const hexColor = (digits: string | undefined, fallback: string): string =>
  digits && /^[\da-f]{6}$/i.test(digits) ? `#${digits}` : fallback

/** The theme that a page names among the available ones. */
export function pageThemeOf(themes: readonly VsdxTheme[], isEmbedded: boolean, index: number | undefined) {
  if (index === undefined && !isEmbedded) return undefined
  const named = themes.find((theme) => theme.index === index)
  return named ?? (index === 0 ? undefined : themes[0])
}

/** The themes of the current page. Choosing one repaints what wears its colours, and can be undone as one step. */
export const themeControls = perEditor((editor): ThemeControls => {
  const preview = ref<number>()
  const embeddedThemes = computed(() =>
    (editor.drawing.document.value?.snapshot.document.themes ?? []).filter(
      ({ colors }) => Object.keys(colors).length > 0,
    ),
  )
  const available = computed(() => (embeddedThemes.value.length ? embeddedThemes.value : VSDX_BUILT_IN_THEMES))
  const record = computed((): VsdxPageTheme => editor.page.value?.theme ?? {})
  const active = computed(() => pageThemeOf(available.value, embeddedThemes.value.length > 0, record.value.themeIndex))
  const look = computed((): ThemeLook => {
    const { value: theme } = active
    return { ...(theme && { theme }), variant: record.value.variationColorIndex ?? 0 }
  })

  /** What follows the theme in the file is repainted with the page; the rest is told its new colours. */
  function actionsFor(page: VsdxPage, next: ThemeLook, changes: VsdxPageTheme): readonly VsdxAction[] {
    const isInFile = embeddedThemes.value.length > 0 && editor.drawing.document.value?.getPage(page.id) !== undefined
    const own = isInFile ? page.elements.filter(({ sourceShapeId }) => sourceShapeId <= 0) : page.elements
    const theme = { ...page.theme, ...changes }
    return [
      { type: 'page.update', pageId: page.id, changes: { theme } },
      ...recolouringActions(page, own, variantColors(look.value, next)),
    ]
  }
  function wear(next: ThemeLook, changes: VsdxPageTheme) {
    preview.value = undefined
    const { value: page } = editor.page
    if (page && !editor.isReadOnly.value) editor.run(actionsFor(page, next, changes))
  }
  const variantTheme = (variant: number) => ({ variationColorIndex: variant, variationStyleIndex: variant })
  const numberOf = (id: string, kind: string) => {
    const [, digits] = new RegExp(`^${kind}:(\\d+)$`).exec(id) ?? []
    return digits === undefined ? undefined : Number(digits)
  }
  const t = (key: TextIn<'drawing'>, values?: Readonly<Record<string, unknown>>) =>
    editor.i18n.value.t(`drawing.${key}`, values)

  return {
    previewThemeVariantIndex: preview,
    tried: computed(() => {
      const { value: variant } = preview
      const { value: theme } = active
      const { value: page } = editor.page
      if (variant === undefined || !theme || !page) return undefined
      const actions = actionsFor(page, { theme, variant }, variantTheme(variant))
      return editor.session.value?.probe(actions).pages.find(({ id }) => id === page.id)
    }),
    colors: computed(() => colorsOf(look.value)),
    newColors: computed(() => (record.value.themeIndex ? variantColors({ variant: 0 }, look.value) : new Map())),
    availableThemes: available,
    activeTheme: active,
    themeGalleryItems: computed(() => [
      ...available.value.map(({ name, colorSchemeName, colors, index }, place) => ({
        id: `theme:${place}`,
        label: name || colorSchemeName || t('theme.numbered', { number: place + 1 }),
        background: hexColor(colors.lt1, '#ffffff'),
        accent: hexColor(colors.accent1, '#4472c4'),
        foreground: hexColor(colors.dk1, '#111111'),
        surface: hexColor(colors.accent2, '#ed7d31'),
        disabled: editor.isReadOnly.value || index === undefined,
      })),
      {
        id: 'theme:none',
        label: t('theme.none'),
        background: '#ffffff',
        accent: '#b7b7b7',
        foreground: '#222222',
        surface: '#e7e7e7',
        disabled: editor.isReadOnly.value,
      },
    ]),
    activeThemeGalleryId: computed(() =>
      record.value.themeIndex && active.value ? `theme:${available.value.indexOf(active.value)}` : 'theme:none',
    ),
    themeVariantItems: computed(() =>
      (record.value.themeIndex ? (active.value?.colorVariants ?? []) : []).map(({ index, colors }) => ({
        id: `variant:${index}`,
        label: t('theme.variant', { number: index + 1 }),
        background: hexColor(colors[1], '#ffffff'),
        accent: hexColor(colors[2], '#4472c4'),
        foreground: hexColor(colors[0], '#111111'),
        surface: hexColor(colors[3], '#d9e2f3'),
        disabled: editor.isReadOnly.value,
      })),
    ),
    activeThemeVariantId: computed(() => `variant:${record.value.variationColorIndex ?? 0}`),
    selectThemeGalleryItem({ id }) {
      if (id === 'theme:none') return wear({ variant: 0 }, wholeTheme(0))
      const theme = available.value[numberOf(id, 'theme') ?? -1]
      if (!theme?.index) return
      wear(
        { theme, variant: 0 },
        {
          ...wholeTheme(theme.index),
          variationColorIndex: 0,
          variationStyleIndex: 0,
        },
      )
    },
    previewThemeVariant: ({ id }) => (preview.value = numberOf(id, 'variant')),
    clearThemeVariantPreview: () => (preview.value = undefined),
    selectThemeVariant({ id }) {
      const variant = numberOf(id, 'variant')
      const { value: theme } = active
      if (variant === undefined || !theme?.index) return
      wear({ theme, variant }, { themeIndex: theme.index, ...variantTheme(variant) })
    },
  }
})

/** A new element in the colours of the page that it is for. Its words would be black in any theme by themselves. */
export function dressed<T extends VsdxElement>(editor: DiagramEditor, element: T): T {
  const { value: colors } = themeControls(editor).newColors
  if (!colors.size || element.kind === 'image') return recolour(element, colors)
  return recolour({ ...element, textFormat: { color: '#000000', ...element.textFormat } }, colors)
}

/** The page as it is shown: in the variant that is tried out, else as it is. */
export function recoloured(editor: DiagramEditor, page: VsdxPage): VsdxPage {
  return page.id === editor.page.value?.id ? (themeControls(editor).tried.value ?? page) : page
}
