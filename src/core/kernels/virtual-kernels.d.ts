declare module 'virtual:kernels' {
  /** Digest of a kernel file as this build made it, and its address beside the running script. */
  export function pinnedKernel(name: string): Promise<{ digest: string; url: string } | undefined>
}
