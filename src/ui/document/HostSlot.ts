import type { FunctionalComponent } from 'vue'
import { useFrame } from './document-frame'

/**
 * What the host puts into one of the editor's places. It gets the editor's public interface, and what the place is
 * about.
 */
export const HostSlot: FunctionalComponent<{ readonly name: string; readonly values?: object }> = ({
  name,
  values,
}) => {
  const { hostSlots, exposed } = useFrame()
  const slot = hostSlots[name] ?? (name === 'file-actions' ? hostSlots.file : undefined)
  return slot?.({ editor: exposed.value, ...values })
}
HostSlot.props = ['name', 'values']
