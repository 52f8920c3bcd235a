/*
 * Compiles the echo kernel under its pinned digest and calls it, then offers altered bytes under
 * the same digest. The answer and the refusal message come back as plain data, so a worker can
 * post them too.
 */
import { pinnedKernel } from 'virtual:kernels'
import { compileKernelModule } from './compile'
import { OfficeKernelInstance } from './instance'

/** Loads the echo kernel here, then one that differs in a single character; tells how both went. */
export async function loadSoundAndChangedKernel(): Promise<{ answer: unknown; refusal: string }> {
  const { url, digest } = (await pinnedKernel('echo-kernel'))!
  const module = await compileKernelModule(url, digest)
  const answer = OfficeKernelInstance.instantiate(module).request({ op: 'echo', value: 'sound' })

  const changed = module.bytes.slice()
  // One flipped bit keeps the length the same, so the digest has to tell the two apart.
  changed[changed.length - 2]! ^= 1
  const refusal = await compileKernelModule(dataUrl(changed), digest).then(
    () => 'accepted',
    (error: Error) => error.message,
  )
  return { answer, refusal }
}

function dataUrl(bytes: Uint8Array): string {
  let text = ''
  for (const byte of bytes) text += String.fromCharCode(byte)
  return `data:text/javascript;base64,${btoa(text)}`
}
