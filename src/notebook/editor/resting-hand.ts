/**
 * A hand that lies on the buttons while a pen writes presses none of them when it lifts. The editor tells all presses
 * and clicks before its buttons hear of them.
 */
export class RestingHand {
  /** Whether a pen came down since the finger or hand did, by pointer. */
  private readonly touches = new Map<number, boolean>()
  /** It has lifted; browsers make a click of that. */
  private hasLifted = false

  press({ pointerId, pointerType }: PointerEvent): void {
    this.hasLifted = false
    if (pointerType === 'touch') this.touches.set(pointerId, false)
    else if (pointerType === 'pen') for (const id of this.touches.keys()) this.touches.set(id, true)
  }

  lift({ pointerId }: PointerEvent): void {
    if (this.touches.get(pointerId)) this.hasLifted = true
    this.touches.delete(pointerId)
  }

  /** Keys click too, with no press before. */
  click(event: MouseEvent): void {
    if (this.hasLifted && event.detail > 0) {
      event.preventDefault()
      event.stopPropagation()
    }
    this.hasLifted = false
  }
}
