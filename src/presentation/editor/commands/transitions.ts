/*
 * Reads and changes how slides come in during the show. Choosing an effect and changing single
 * settings both go through one function, which works out new fields for each selected slide from
 * that slide's own transition and sends all updates in one run. Fields that come out undefined are
 * dropped, and a transition with nothing left becomes null. The buttons show the state of the
 * current slide, though they act on the whole selection.
 */
import type { IconName, TextIn } from '@/ui/base'
import type { Command } from '@/ui/commands'
import type { PptxTransition } from '../../model'
import type { PresentationEditor } from '../editor-context'
import { deckCommands, hasSlide, isWritable } from './conditions'

/** Of the current slide. */
export const transitionOf = ({ selection }: PresentationEditor): PptxTransition =>
  selection.slide.value?.transition ?? {}

/**
 * Values may be undefined, which here means that the field is to go.
 */
type TransitionFields = Readonly<Partial<Record<keyof PptxTransition, unknown>>>

/** Each of the selected slides goes on from what it has itself. */
function rewrite({ deck, run, selection }: PresentationEditor, next: (own: PptxTransition) => TransitionFields): void {
  const chosen = new Set(selection.slideIds.value)
  const slides = deck.document.value!.slides.filter(({ id }) => chosen.has(id))
  run(
    slides.map(({ id: slideId, transition = {} }) => {
      // Choosing 'none' for a slide without settings for advancing leaves two undefined fields, so
      // nothing is said and null is written instead of an empty object.
      const said = Object.entries(next(transition)).filter(([, value]) => value !== undefined)
      return { type: 'updateSlideTransition', slideId, transition: said.length ? Object.fromEntries(said) : null }
    }),
  )
}

/**
 * In milliseconds, for slides that have no length of their own worth keeping.
 */
const USUAL_DURATION = 700

/** Timing and sound stay when the effect of the selected slides changes. */
export function chooseTransition(editor: PresentationEditor, type: string): void {
  rewrite(editor, (own) => {
    const { advanceOnClick, advanceAfterMs } = own
    // Without an effect just the settings for going on remain; length and sound go with it.
    if (type === 'none') return { advanceOnClick, advanceAfterMs }
    const {
      direction: _,
      throughBlack: _black,
      effectAttributes: _attributes,
      effectChildren: _children,
      ...kept
    } = own
    // Slides that come at once may say so with a length in which nothing is seen.
    const hasLength = own.type !== undefined && own.type !== 'cut' && (own.durationMs ?? own.speed) !== undefined
    // A push of 2000 ms becomes a fade of 2000 ms. A slide with 10 ms but no type, or with a cut,
    // gets 700. What belonged to the old effect, such as its direction, has been taken out above.
    return { ...kept, type, ...(!hasLength && { durationMs: USUAL_DURATION }) }
  })
}

/** Of a slide without an effect, only when the show goes on from it. */
export function changeTransition(
  editor: PresentationEditor,
  change: TransitionFields | ((own: PptxTransition) => TransitionFields),
): void {
  rewrite(editor, (own) => {
    // A function lets the change depend on each slide's own transition.
    const fields = typeof change === 'function' ? change(own) : change
    // For a slide without a type, { durationMs: 900, advanceAfterMs: 5000 } adds just the 5000.
    // Its own fields stay either way, as they are spread first.
    const isSaid = ([name]: readonly [string, unknown]) => own.type !== undefined || name.startsWith('advance')
    return { ...own, ...Object.fromEntries(Object.entries(fields).filter(isSaid)) }
  })
}

const transition = (type: TextIn<'pptx.transition'>, icon: IconName): Command<PresentationEditor> => ({
  id: `show.transition:${type}`,
  text: `pptx.transition.${type}`,
  icon,
  can: [isWritable, hasSlide],
  // A missing type counts as 'none', so that button is on for a slide without a transition.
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

/**
 * Going on by a click is the default: a missing field counts as on, and just an explicit false
 * turns it off.
 */
const isOnClick = (editor: PresentationEditor) => transitionOf(editor).advanceOnClick !== false
export const transitionCommands = deckCommands(
  {
    'show.advanceOnClick': {
      text: 'pptx.transition.onClick',
      icon: 'slide-next',
      isOn: isOnClick,
      // Turning it on again writes undefined, which removes the field and so brings back the
      // default.
      run: (editor) => changeTransition(editor, { advanceOnClick: isOnClick(editor) ? false : undefined }),
    },
    'show.transitionOnAll': {
      text: 'pptx.transition.all',
      icon: 'transition-apply-all',
      run({ deck, run, selection }) {
        // A current slide without a transition gives null, which clears the transition of all
        // slides. This covers the whole deck, not the selection.
        const { transition = null } = selection.slide.value ?? {}
        run(deck.document.value!.slides.map(({ id }) => ({ type: 'updateSlideTransition', slideId: id, transition })))
      },
    },
  },
  { can: [isWritable, hasSlide], isUnlisted: true },
)
