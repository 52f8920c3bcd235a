import { focusWhenThere } from '@/ui/base'

/** Puts the caret into a field of the panel beside the slide, which loads with its first use. */
export async function focusDockField(selector: string): Promise<void> {
  await focusWhenThere(() => {
    const fields = document.querySelectorAll<HTMLElement>(`.qrn-kit-pptx-dock ${selector}`)
    // Other decks may be open behind this one.
    return Array.from(fields).find((one) => one.offsetParent)
  })
}
