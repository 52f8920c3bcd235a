export interface Disposable {
  dispose(): void
}

/** Keeps shared resources alive while somebody works with them. */
export class DisposableLeases {
  private readonly leases = new Map<Disposable, { refs: number; retired: boolean }>()

  /** Gives the function that ends the lease; a second call does nothing. */
  retain(resource: Disposable): () => void {
    let lease = this.leases.get(resource)
    if (!lease) this.leases.set(resource, (lease = { refs: 0, retired: false }))
    lease.refs++
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      if (--lease.refs > 0 || this.leases.get(resource) !== lease) return
      this.leases.delete(resource)
      if (lease.retired) resource.dispose()
    }
  }

  /** Disposes the resource as soon as nobody holds it. */
  retire(resource: Disposable): void {
    const lease = this.leases.get(resource)
    if (lease) lease.retired = true
    else resource.dispose()
  }

  /** Disposes all that is still held. */
  dispose(): void {
    const resources = [...this.leases.keys()]
    this.leases.clear()
    for (const resource of resources) resource.dispose()
  }
}
