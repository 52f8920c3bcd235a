import { computed, reactive, ref } from 'vue'
import type { NoteTool } from '../canvas'
import { type BrushParameters, clamp, defaultBrushSettings, getBrushPlugin, listBrushPlugins } from '../model'

/** Tools with the key that chooses each. */
export const NOTE_TOOLS: readonly { readonly id: NoteTool; readonly key: string }[] = [
  { id: 'pen', key: 'p' },
  { id: 'highlighter', key: 'h' },
  { id: 'eraser', key: 'e' },
  { id: 'lasso', key: 'l' },
  { id: 'hand', key: 'v' },
  { id: 'text', key: 't' },
  { id: 'line', key: 'i' },
  { id: 'rectangle', key: 'r' },
  { id: 'ellipse', key: 'o' },
]

export const INK_COLORS = ['#222b40', '#4f46e5', '#2563eb', '#dc3658', '#15803d', '#c77d15', '#facc15', '#ffffff']
export const HIGHLIGHTER_COLORS = ['#facc15', '#86efac', '#f9a8d4', '#93c5fd']
export const TRAY_COLORS = ['#222b40', '#2563eb', '#15803d', '#facc15', '#dc3658']

interface Ink {
  color: string
  width: number
  opacity: number
}

interface PenInk extends Ink {
  settings: BrushParameters
}

/**
 * The chosen tool; each pen keeps its own colour, width and settings. Shapes and texts have the colour of the pen in
 * hand until they get one of their own, which lasts until a pen's colour is chosen.
 */
export function useNoteTools() {
  const tool = ref<NoteTool>('pen')
  const penStyle = ref('fountain')
  const eraserMode = ref<'stroke' | 'path'>('stroke')
  const hasPressure = ref(true)
  const pens = reactive(new Map<string, PenInk>())
  const highlighter = reactive<Ink>({ color: HIGHLIGHTER_COLORS[0]!, width: 14, opacity: 0.5 })
  /** Whoever chooses ink while erasing writes with it, so that it is the pen's that shows. */
  const eraser = reactive({
    color: computed(() => penInk(penStyle.value).color),
    width: 12,
    opacity: computed(() => penInk(penStyle.value).opacity),
  })
  const shapeColor = ref<string>()
  const shapes = reactive({
    color: computed({
      get: () => shapeColor.value ?? penInk(penStyle.value).color,
      set: (color) => (shapeColor.value = color),
    }),
    width: 2,
    opacity: 1,
  })

  function penInk(id: string): PenInk {
    let ink = pens.get(id)
    if (!ink) {
      const { color, width, opacity } = getBrushPlugin(id)!.defaults
      pens.set(id, { color, width, opacity, settings: defaultBrushSettings(id) })
      ink = pens.get(id)!
    }
    return ink
  }

  const brush = computed(() => getBrushPlugin(penStyle.value)!)
  /** What colour and widths are for, and the widths that are offered. */
  const choice = computed((): { readonly ink: Ink; readonly widest: number; readonly widths: readonly number[] } => {
    switch (tool.value) {
      case 'pen':
      case 'lasso':
      case 'hand':
        return {
          ink: penInk(penStyle.value),
          widest: brush.value.maxWidth,
          widths: brush.value.quickWidths ?? [1, 2, 4],
        }
      case 'highlighter':
        return { ink: highlighter, widest: 30, widths: [8, 14, 22] }
      case 'eraser':
        return { ink: eraser, widest: 100, widths: [6, 12, 30] }
      default:
        return { ink: shapes, widest: 10, widths: [1, 2, 4] }
    }
  })
  const ink = computed(() => choice.value.ink)
  const widest = computed(() => choice.value.widest)

  return {
    tool,
    penStyle,
    eraserMode,
    hasPressure,
    highlighter,
    eraser,
    ink,
    widest,
    penInk,
    brush,
    quickWidths: computed(() => choice.value.widths),
    pens: computed(() =>
      listBrushPlugins().map(({ id, label, labelEn }) => ({
        id,
        label,
        labelEn,
        color: penInk(id).color,
        width: penInk(id).width,
      })),
    ),
    palette: computed(() => (tool.value === 'highlighter' ? HIGHLIGHTER_COLORS : INK_COLORS)),
    setColor(color: string) {
      if (tool.value === 'eraser') tool.value = 'pen'
      if (tool.value !== 'highlighter') shapeColor.value = undefined
      ink.value.color = color
    },
    setOpacity(opacity: number) {
      if (tool.value === 'eraser') tool.value = 'pen'
      ink.value.opacity = clamp(opacity, 0, 1)
    },
    setWidth(width: number) {
      ink.value.width = clamp(width, 0.5, widest.value)
    },
  }
}

export type NoteTools = ReturnType<typeof useNoteTools>

/** Tools that have no pen in the tray. */
export const SHAPE_TOOLS = ['text', 'line', 'rectangle', 'ellipse', 'hand'] as const
