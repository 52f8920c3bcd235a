/** A kernel's refusal, with the code and details that it gave. */
export class OfficeKernelError extends Error {
  override readonly name = 'OfficeKernelError'

  constructor(
    readonly code: string = 'KernelError',
    message: string = 'The office kernel failed',
    readonly details?: Readonly<Record<string, unknown>>,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

/** The error for what a failed call left as its output: a JSON record, or plain text. */
export function officeKernelErrorFrom(output: string, cause?: unknown): OfficeKernelError {
  let record: { code?: unknown; message?: unknown; details?: unknown }
  try {
    const parsed: unknown = JSON.parse(output)
    record = parsed !== null && typeof parsed === 'object' ? parsed : { message: output }
  } catch {
    record = { message: output }
  }
  return new OfficeKernelError(
    typeof record.code === 'string' ? record.code : undefined,
    typeof record.message === 'string' && record.message ? record.message : undefined,
    record.details !== null && typeof record.details === 'object'
      ? (record.details as Record<string, unknown>)
      : undefined,
    cause === undefined ? undefined : { cause },
  )
}
