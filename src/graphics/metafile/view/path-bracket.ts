/** A path that several records build before one of them uses it. */
export class PathBracket {
  /** The path as far as it's built; none outside a bracket. */
  open: Path2D | undefined
  /** A line may go on where the last figure ended. */
  hasFigure = false
  private ready: Path2D | undefined
  private isWidened = false

  begin(): void {
    this.open = new Path2D()
    this.ready = undefined
    this.isWidened = false
    this.hasFigure = false
  }

  end(): void {
    this.ready = this.open
    this.open = undefined
  }

  closeFigure(): void {
    this.open?.closePath()
    this.hasFigure = false
  }

  abort(): void {
    this.open = undefined
    this.ready = undefined
    this.isWidened = false
  }

  widen(): void {
    this.isWidened = this.ready !== undefined
  }

  /** The finished path, which can be used once. */
  take(): Path2D | undefined {
    const path = this.ready
    this.ready = undefined
    this.isWidened = false
    return path
  }

  takeWidened(): { path: Path2D; isWidened: boolean } | undefined {
    const { isWidened } = this
    const path = this.take()
    return path && { path, isWidened }
  }
}
