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

/**
 * Errors of the modules that kernels share carry a code too, and leave as they are. What the platform
 * throws (its codes begin with ERR_) is an accident inside the kernel.
 */
export function kernelErrorRecord(error: unknown): KernelErrorRecord {
  if (!(error instanceof Error)) return { code: 'KernelError', message: String(error) }
  const { code, details, message } = error as Error & Partial<KernelErrorRecord>
  if (typeof code !== 'string' || code.startsWith('ERR_')) return { code: 'KernelError', message }
  return details ? { code, message, details } : { code, message }
}
