export interface FullText {
  readonly text: string
  readonly fileName: string
}

export type FullTextProvider = () => Promise<FullText>

/** By the root element of the screen that shows a part of the text; entries go with their element. */
const providers = new WeakMap<Element, FullTextProvider>()

/** Offers the whole text behind a screen that shows only a part of it. Answers the function that takes this back. */
export function registerFullTextProvider(element: Element, provider: FullTextProvider): () => void {
  providers.set(element, provider)
  return () => {
    if (providers.get(element) === provider) providers.delete(element)
  }
}

/** The whole text behind a screen; nothing where the screen shows all of it. */
export function readFullText(element: Element): Promise<FullText> | undefined {
  return providers.get(element)?.()
}
