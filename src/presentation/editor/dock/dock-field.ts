/** Puts the caret into a field of the panel beside the slide, which loads with its first use. */
export async function focusDockField(selector: string): Promise<void> {
  for (let frames = 0; frames < 60; frames++) {
    const field = document.querySelector<HTMLElement>(`.qrn-kit-pptx-dock ${selector}`)
    if (field) return field.focus()
    await new Promise(requestAnimationFrame)
  }
}
