import { evaluateKernelModule } from './evaluate'
import { OfficeKernelInstance } from './instance'
import { loadSoundAndChangedKernel } from './loading.fixture'
import type { KernelModule } from './module'

/** Given a compiled module, makes an instance of it; given nothing, loads by itself. */
self.addEventListener('message', async ({ data }: MessageEvent<KernelModule | null>) => {
  if (!data) return self.postMessage(await loadSoundAndChangedKernel())
  await evaluateKernelModule(data)
  self.postMessage(OfficeKernelInstance.instantiate(data).request({ op: 'echo', value: 'posted' }))
})
