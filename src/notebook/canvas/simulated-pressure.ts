import type { Point } from '../model'

/** Fingers report no pressure: a quick one presses lightly, a slow one firmly. */
export class SimulatedPressure {
  private pressure = 0.5

  constructor(
    private last: Point,
    private time: number,
  ) {}

  /** Pressure at the next point; the time is in milliseconds. */
  sample(point: Point, time: number): number {
    const way = Math.hypot(point.x - this.last.x, point.y - this.last.y)
    const passed = time - this.time
    const elapsed = passed > 0 && Number.isFinite(passed) ? Math.min(100, passed) : 8
    this.last = point
    this.time = time
    if (way < 0.01) return this.pressure
    const target = 0.12 + 0.8 / (1 + (way / elapsed / 0.45) ** 2)
    this.pressure += (target - this.pressure) * (1 - Math.exp(-elapsed / 35))
    return this.pressure
  }
}
