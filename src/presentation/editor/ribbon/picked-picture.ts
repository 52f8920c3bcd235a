import { usePresentationEditor } from '../editor-context'

/** Puts a picture from where the host has them onto the slide on which it was asked for. */
export function usePickedPicture(component: string): () => Promise<void> {
  const { deck, imagePicker, insert, selection } = usePresentationEditor(component)
  return async () => {
    const { value: session } = deck.session
    const slideId = selection.slide.value?.id
    const picture = await imagePicker.value?.()
    // People may have gone on meanwhile.
    if (picture && deck.session.value === session && selection.slide.value?.id === slideId) {
      await insert.pictures([picture])
    }
  }
}
