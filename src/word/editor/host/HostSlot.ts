import { type FunctionalComponent } from 'vue'
import { useDocxEditor } from '../editor-context'

/** What the host puts into one of its places. It gets the editor's public interface, and what the place is about. */
export const HostSlot: FunctionalComponent<{
  readonly name: 'file-actions' | 'insert-actions' | 'content-controls' | 'content-control-tag-editor'
  readonly values?: object
}> = ({ name, values }) => {
  const { exposed, hostSlots } = useDocxEditor('HostSlot')
  return hostSlots[name]?.({ editor: exposed, ...values })
}
HostSlot.props = ['name', 'values']
