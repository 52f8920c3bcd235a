import { computed, nextTick, onBeforeUnmount, onMounted, shallowRef, useTemplateRef } from 'vue'
import type MarkdownPreview from '../preview/MarkdownPreview.vue'
import type MarkdownWordView from '../word/MarkdownWordView.vue'
import type MarkdownSourceEditor from '../source/MarkdownSourceEditor.vue'

/** "word": a page to write on, without Markdown's signs. */
export type MarkdownViewMode = 'source' | 'split' | 'preview' | 'word'

/** Side by side needs so many pixels. */
const minSplitWidth = 720

/** Source, preview and page, and which of them stand on the screen. */
export function usePanes(firstMode: MarkdownViewMode) {
  const sourceEditor = useTemplateRef<InstanceType<typeof MarkdownSourceEditor>>('sourceEditor')
  const preview = useTemplateRef<InstanceType<typeof MarkdownPreview>>('preview')
  const wordView = useTemplateRef<InstanceType<typeof MarkdownWordView>>('wordView')
  const paneBox = useTemplateRef<HTMLElement>('paneBox')
  const wantedMode = shallowRef(firstMode)
  const isNarrow = shallowRef(false)
  const mode = computed(() => (wantedMode.value === 'split' && isNarrow.value ? 'source' : wantedMode.value))

  let resized: ResizeObserver | undefined
  onMounted(() => {
    resized = new ResizeObserver(([entry]) => {
      const { width } = entry!.contentRect
      // Without width it is only hidden.
      if (width) isNarrow.value = width < minSplitWidth
    })
    resized.observe(paneBox.value!)
  })
  onBeforeUnmount(() => resized?.disconnect())

  /** The pane that was touched last takes the other along. */
  let leading: 'source' | 'preview' = 'source'
  let isWriting = false
  /** Lines at the upper edge stand beside each other. What is being written is seen also below a diagram higher than its code. */
  function alignPreview(source: NonNullable<typeof sourceEditor.value>, shown: NonNullable<typeof preview.value>) {
    shown.scrollToLine(source.getTopLine())
    const line = isWriting ? source.getCaretLine() : undefined
    if (line !== undefined) shown.keepInSight(line)
  }
  return {
    sourceEditor,
    preview,
    wordView,
    wantedMode,
    mode,
    showsSource: computed(() => mode.value === 'source' || mode.value === 'split'),
    showsPreview: computed(() => mode.value === 'preview' || mode.value === 'split'),
    showsWord: computed(() => mode.value === 'word'),
    lead({ target, type }: Event) {
      leading = preview.value?.$el.contains(target) ? 'preview' : 'source'
      isWriting = leading === 'source' && type === 'keydown'
    },
    leadBySource() {
      leading = 'source'
      isWriting = false
    },
    followScroll({ target }: Event) {
      if (mode.value !== 'split' || !sourceEditor.value || !preview.value) return
      const leader = leading === 'source' ? sourceEditor.value : preview.value
      if (!leader.$el.contains(target)) return
      if (leading === 'source') alignPreview(sourceEditor.value, preview.value)
      else sourceEditor.value.scrollToLine(preview.value.getTopLine())
    },
    /** The line of the source at the upper edge; nothing while the page is shown. */
    topLine: () => (sourceEditor.value ?? preview.value)?.getTopLine(),
    /** The next view begins with the line that the last one showed there. */
    goOnAtLine(line: number) {
      sourceEditor.value?.startAtLine(line)
      preview.value?.startAtLine(line)
    },
    /** To be called when the preview shows another text: lines may have come or gone above. */
    async catchUp() {
      await nextTick()
      if (mode.value !== 'split' || leading !== 'source' || !sourceEditor.value || !preview.value) return
      const isAside = Math.abs(preview.value.getTopLine() - sourceEditor.value.getTopLine()) >= 1
      if (isAside || isWriting) alignPreview(sourceEditor.value, preview.value)
    },
  }
}

export type MarkdownPanes = ReturnType<typeof usePanes>
