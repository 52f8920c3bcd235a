import {
  computed,
  type ComputedRef,
  ref,
  type Ref,
  type ShallowRef,
  shallowRef,
  watch,
  type WritableComputedRef,
} from 'vue'
import { offersPresenterView } from '../../player'
import type { PresentationEditor } from '../editor-context'
import type { PptxEditorProps, SlideViewMode } from '../editor-props'

/** The show in front of the editor, and how slides are seen by those who only read. */
export interface SlideShow extends Pick<PresentationEditor, 'present' | 'usesPresenterView'> {
  /** Nothing while nobody presents. */
  readonly show: Readonly<ShallowRef<{ readonly startIndex: number; readonly isPresenter: boolean } | undefined>>
  closeShow(): void
  /** Counted from 0. */
  followShow(index: number): void
  /** The slides stand below one another, or by themselves; nobody edits. */
  readonly isReading: ComputedRef<boolean>
  readonly slideView: Ref<SlideViewMode>
  /** As hosts see it: all slides or one, whether they are read or sorted. */
  readonly viewMode: WritableComputedRef<SlideViewMode>
  /** The phone's way back: out of a show, then from one slide to all of them. False when there is nothing to leave. */
  handleBack(): boolean
}

export function useSlideShow(
  props: Readonly<PptxEditorProps>,
  { deck, regions, selection, text }: Pick<PresentationEditor, 'deck' | 'regions' | 'selection' | 'text'>,
): SlideShow {
  const show = shallowRef<{ readonly startIndex: number; readonly isPresenter: boolean }>()
  const usesPresenterView = ref(true)
  const isPhone = () => props.ribbonMode === 'mobile'
  const isReading = computed(() => props.editor === false || (isPhone() && props.readonly === true))
  const slideView = ref<SlideViewMode>('all')
  const viewMode = computed<SlideViewMode>({
    get: () => (isReading.value ? slideView.value : regions.isSorting.value ? 'all' : 'single'),
    set(mode) {
      if (isReading.value) slideView.value = mode
      else regions.isSorting.value = mode === 'all'
    },
  })
  watch(
    () => props.slideViewMode,
    (mode) => mode && (viewMode.value = mode),
    { immediate: true },
  )
  function closeShow() {
    if (isPhone()) void props.requestLandscape?.(false)
    show.value = undefined
  }
  return {
    show,
    usesPresenterView,
    present({ fromStart = false, ...wanted } = {}) {
      const { isPresenter = usesPresenterView.value && offersPresenterView(props.presentationHost) } = wanted
      text.end()
      if (!deck.document.value?.slides.length) return
      if (isPhone()) void props.requestLandscape?.(true)
      show.value = { startIndex: fromStart ? 0 : Math.max(0, selection.slideIndex.value), isPresenter }
    },
    closeShow,
    followShow(index) {
      const slide = deck.document.value?.slides[index]
      if (slide) selection.selectSlide(slide.id)
    },
    isReading,
    slideView,
    viewMode,
    handleBack() {
      if (show.value) closeShow()
      else if (isReading.value && slideView.value === 'single') slideView.value = 'all'
      else return false
      return true
    },
  }
}
