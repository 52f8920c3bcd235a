/*
 * Defines the commands that start a show and those that prepare one. The first group shares one
 * condition, a loaded deck with a slide, and differs only in what it passes to present. The second
 * is unlisted, and its entries that need a writable deck say so themselves.
 */
import { deckCommands, hasSlide, isLoaded, isWritable } from './conditions'

export const showCommands = {
  ...deckCommands(
    {
      'show.start': {
        text: 'pptx.show.start',
        icon: 'slide-first',
        keys: ['F5', 'Ctrl+F5'],
        run: ({ present }) => present({ fromStart: true }),
      },
      'show.current': {
        text: 'pptx.show.current',
        icon: 'slide',
        keys: ['Shift+F5', 'Ctrl+Shift+F5'],
        run: ({ present }) => present(),
      },
      'show.presenter': {
        text: 'pptx.show.presenter',
        icon: 'notes',
        keys: ['Alt+F5'],
        run: ({ present }) => present({ isPresenter: true }),
      },
    },
    { can: [isLoaded, hasSlide] },
  ),
  ...deckCommands(
    {
      'show.usesPresenterView': {
        text: 'pptx.show.usesPresenterView',
        icon: 'notes',
        isOn: ({ usesPresenterView }) => usesPresenterView.value,
        // The void keeps the new value from becoming the command's result.
        run: ({ usesPresenterView }) => void (usesPresenterView.value = !usesPresenterView.value),
      },
      'show.hideSlide': {
        text: 'pptx.show.hide',
        icon: 'eye-off',
        can: [isWritable, hasSlide],
        // On only if all selected slides are hidden, so running it on a mixed selection hides the
        // rest.
        isOn: ({ slides }) => slides.areHidden.value,
        run: ({ slides }) => slides.toggleHidden(),
      },
      'show.setUp': {
        text: 'pptx.setup.title',
        icon: 'page-setup',
        can: [isWritable, hasSlide],
        run: ({ panels }) => void (panels.open.value = 'showSetup'),
      },
    },
    { isUnlisted: true },
  ),
}
