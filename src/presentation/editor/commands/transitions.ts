import type { IconName, TextIn } from '@/ui/base'
import type { Command } from '@/ui/commands'
import type { PptxTransition } from '../../model'
import type { PresentationEditor } from '../editor-context'
import { deckCommands, hasSlide, isWritable } from './conditions'

/** Of the current slide. */
export const transitionOf = ({ selection }: PresentationEditor): PptxTransition =>
  selection.slide.value?.transition ?? {}

const write = ({ run }: PresentationEditor, slideIds: readonly string[], transition: PptxTransition | null) =>
  run(slideIds.map((slideId) => ({ type: 'updateSlideTransition', slideId, transition })))

/** Timing stays when the effect of the selected slides changes. */
export function chooseTransition(editor: PresentationEditor, type: string): void {
  const { advanceOnClick, advanceAfterMs, durationMs = 700 } = transitionOf(editor)
  const timing = {
    ...(advanceOnClick !== undefined && { advanceOnClick }),
    ...(advanceAfterMs !== undefined && { advanceAfterMs }),
  }
  const next = type === 'none' ? timing : { type, durationMs, ...timing }
  write(editor, editor.selection.slideIds.value, Object.keys(next).length ? next : null)
}

export function changeTransition(
  editor: PresentationEditor,
  fields: Partial<Record<keyof PptxTransition, unknown>>,
): void {
  const next = Object.fromEntries(
    Object.entries({ ...transitionOf(editor), ...fields }).filter(([, value]) => value !== undefined),
  )
  write(editor, editor.selection.slideIds.value, next)
}

const transition = (type: TextIn<'pptx.transition'>, icon: IconName): Command<PresentationEditor> => ({
  id: `show.transition:${type}`,
  text: `pptx.transition.${type}`,
  icon,
  can: [isWritable, hasSlide],
  isOn: (editor) => (transitionOf(editor).type ?? 'none') === type,
  run: (editor) => chooseTransition(editor, type),
})
/** Those that are used most. */
export const TRANSITIONS = [
  transition('none', 'transition-none'),
  transition('fade', 'transition-fade'),
  transition('push', 'transition-push'),
  transition('wipe', 'transition-wipe'),
  transition('cut', 'transition-cut'),
  transition('dissolve', 'transition-dissolve'),
]

const isOnClick = (editor: PresentationEditor) => transitionOf(editor).advanceOnClick !== false
export const transitionCommands = deckCommands(
  {
    'show.advanceOnClick': {
      text: 'pptx.transition.onClick',
      icon: 'slide-next',
      isOn: isOnClick,
      run: (editor) => changeTransition(editor, { advanceOnClick: isOnClick(editor) ? false : undefined }),
    },
    'show.transitionOnAll': {
      text: 'pptx.transition.all',
      icon: 'transition-apply-all',
      run: (editor) =>
        write(
          editor,
          editor.deck.document.value!.slides.map(({ id }) => id),
          editor.selection.slide.value?.transition ?? null,
        ),
    },
  },
  { can: [isWritable, hasSlide], isUnlisted: true },
)
