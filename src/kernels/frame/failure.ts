/** A refusal that the application can act upon. Messages may be shown to people. */
export class KernelFailure extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly details?: Readonly<Record<string, unknown>>,
    options?: ErrorOptions,
  ) {
    super(message, options)
    this.name = 'KernelFailure'
  }
}

/** The record by which a failure leaves a kernel. */
export interface KernelErrorRecord {
  code: string
  message: string
  details?: Readonly<Record<string, unknown>>
}

export function kernelErrorRecord(error: unknown): KernelErrorRecord {
  if (error instanceof KernelFailure) {
    const { code, message, details } = error
    return details ? { code, message, details } : { code, message }
  }
  return { code: 'KernelError', message: error instanceof Error ? error.message : String(error) }
}
