interface Place {
  readonly x: number
  readonly y: number
}

/** How far a hand moves the pointer while it turns the wheel, in pixels. */
const STILL = 4

const isNear = (one: Place, other: Place, reach: number) => Math.hypot(one.x - other.x, one.y - other.y) < reach
const scrollOf = ({ scrollLeft: x, scrollTop: y }: Pick<Element, 'scrollLeft' | 'scrollTop'>): Place => ({ x, y })

/**
 * What somebody points at while zooming a stage that scrolls. Near the edge of what it shows, there may be no room to keep
 * it under the pointer. It comes back there with the next steps, unless the pointer or the view was moved meanwhile.
 */
export class PointedPlace {
  private last: { readonly pointer: Place; readonly scroll: Place; readonly missing: Place } | undefined

  /** Where on the screen it is now: at the pointer, or as far from it as the last step left it. */
  find(pointer: Place, stage: Pick<Element, 'scrollLeft' | 'scrollTop'>): Place {
    const { last } = this
    if (!last || !isNear(last.pointer, pointer, STILL) || !isNear(last.scroll, scrollOf(stage), 1)) return pointer
    return { x: pointer.x + last.missing.x, y: pointer.y + last.missing.y }
  }

  /** Scrolls it to the pointer, as far as the stage allows. `now` is where the zoom has brought it. */
  bringTo(pointer: Place, stage: Pick<Element, 'scrollLeft' | 'scrollTop'>, now: Place): void {
    const before = scrollOf(stage)
    stage.scrollLeft += now.x - pointer.x
    stage.scrollTop += now.y - pointer.y
    const scroll = scrollOf(stage)
    const missing = { x: now.x - pointer.x - scroll.x + before.x, y: now.y - pointer.y - scroll.y + before.y }
    this.last = { pointer, scroll, missing }
  }
}
