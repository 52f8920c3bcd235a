/*
 * Keeps the host's props and the editor's view in step through watchers in both directions. Slide
 * and zoom changes are reported back to the host, and incoming values equal to the current ones
 * are ignored, so an echoed report ends there. Panels share one dock region, which the report
 * props, the default and useHostPanels all write to.
 */
import { watch } from 'vue'
import { dockAsPanels, useHostPanels } from '@/ui/document'
import { type ReportId, REPORTS } from '../dock/dock-panels'
import type { PresentationEditor } from '../editor-context'
import type { HostViewEvents, PptxEditorProps } from '../editor-props'
import { useOpenMeasures } from './open-measures'

type Given = Pick<
  PptxEditorProps,
  | ReportId
  | 'notes'
  | 'readonly'
  | 'slide'
  | 'zoom'
  | 'leftPanelOpen'
  | 'rightPanelOpen'
  | 'defaultDockOpen'
  | 'commentsOpen'
>

type Tell = <Name extends keyof HostViewEvents>(name: Name, ...values: HostViewEvents[Name]) => void

/** What the host says about the view, and what people make of it. */
export function useHostView(
  props: Given,
  { deck, regions, selection, view }: Pick<PresentationEditor, 'deck' | 'regions' | 'selection' | 'view'>,
  tell: Tell,
) {
  useOpenMeasures({ deck, view })
  // Takes numbers from 1; a missing or out-of-range number leaves the slide as it is.
  const showSlide = (number: number | undefined) => {
    const slide = number === undefined ? undefined : deck.document.value?.slides[number - 1]
    if (slide && slide.id !== selection.slide.value?.id) selection.selectSlide(slide.id)
  }
  watch(() => props.slide, showSlide)
  // Not with each change: people have gone on since.
  watch(deck.session, () => showSlide(props.slide), { flush: 'post' })
  // A negative index means no slide and is not reported; index 2 is told as 3.
  watch(selection.slideIndex, (index) => index >= 0 && tell('update:slide', index + 1))

  watch(
    () => props.zoom,
    (percent) => percent !== undefined && percent !== view.zoom.value && view.setZoom(percent),
    { immediate: true },
  )
  watch(view.zoom, (percent) => tell('update:zoom', percent))

  watch(
    () => props.notes,
    (isOpen = true) => (regions.notes.value = isOpen),
  )
  for (const id of REPORTS) {
    watch(
      () => props[id],
      (isWanted) => {
        // Turning a report off closes the dock only while that report is showing, so another panel
        // stays open.
        if (isWanted) regions.dock.value = id
        else if (regions.dock.value === id) regions.dock.value = undefined
      },
    )
    // The watcher above reacts to changes only, so the initial value is applied here; of several,
    // the last in REPORTS wins.
    if (props[id]) regions.dock.value = id
  }
  // Readers have nothing to format.
  const first = props.readonly ? 'comments' : 'format'
  if (props.defaultDockOpen && props.rightPanelOpen === undefined) regions.dock.value = first
  return useHostPanels(props, tell, { left: regions.rail, ...dockAsPanels(regions.dock, first, 'comments') })
}
