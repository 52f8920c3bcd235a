import { watch } from 'vue'
import type { PresentationEditor } from '../editor-context'
import type { PptxEditorProps } from '../editor-props'

type Given = Pick<
  PptxEditorProps,
  'slide' | 'zoom' | 'leftPanelOpen' | 'rightPanelOpen' | 'defaultDockOpen' | 'commentsOpen'
>

export interface HostViewEvents {
  'update:slide': [number: number]
  'update:zoom': [percent: number]
  'update:leftPanelOpen': [isOpen: boolean]
  'update:rightPanelOpen': [isOpen: boolean]
  'update:commentsOpen': [isOpen: boolean]
}
type Tell = <Name extends keyof HostViewEvents>(name: Name, ...values: HostViewEvents[Name]) => void

/** What the host says about the view, and what people make of it. */
export function useHostView(
  props: Given,
  { deck, regions, selection, view }: Pick<PresentationEditor, 'deck' | 'regions' | 'selection' | 'view'>,
  tell: Tell,
): void {
  const showSlide = (number: number | undefined) => {
    const slide = number === undefined ? undefined : deck.document.value?.slides[number - 1]
    if (slide && slide.id !== selection.slide.value?.id) selection.selectSlide(slide.id)
  }
  watch(() => props.slide, showSlide)
  // Not with each change: people have gone on since.
  watch(deck.session, () => showSlide(props.slide), { flush: 'post' })
  watch(selection.slideIndex, (index) => index >= 0 && tell('update:slide', index + 1))

  watch(
    () => props.zoom,
    (percent) => percent !== undefined && percent !== view.zoom.value && view.setZoom(percent),
    { immediate: true },
  )
  watch(view.zoom, (percent) => tell('update:zoom', percent))

  watch(
    () => props.leftPanelOpen,
    (isOpen) => isOpen !== undefined && (regions.rail.value = isOpen),
    { immediate: true },
  )
  watch(regions.rail, (isOpen) => tell('update:leftPanelOpen', isOpen))

  const setDock = (panel: 'format' | 'comments', isOpen: boolean | undefined) => {
    if (isOpen && (panel === 'comments' || !regions.dock.value)) regions.dock.value = panel
    if (isOpen === false && (panel === 'format' || regions.dock.value === panel)) regions.dock.value = undefined
  }
  setDock('format', props.rightPanelOpen ?? props.defaultDockOpen)
  if (props.commentsOpen) setDock('comments', true)
  watch(
    () => props.rightPanelOpen,
    (isOpen) => setDock('format', isOpen),
  )
  watch(
    () => props.commentsOpen,
    (isOpen) => setDock('comments', isOpen),
  )
  watch(regions.dock, (now, before) => {
    if (!now !== !before) tell('update:rightPanelOpen', now !== undefined)
    if ((now === 'comments') !== (before === 'comments')) tell('update:commentsOpen', now === 'comments')
  })
}
