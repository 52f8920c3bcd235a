/*
 * Rebuilds a mutation record so that its names, ids and values are plain strings, each looked up
 * in the allocation registry. The mutation's type decides which fields are resolved; the other
 * fields are carried over by spreading. The input record is never altered. A reference can be
 * resolved only once the registry knows it, so this belongs after the mutations that allocate and
 * before the one being applied.
 */
import type { SourceAllocationRegistry } from './allocation'
import type { SourceMutation } from './mutation'

/** A copy of the mutation with the names and ids that earlier mutations have chosen. */
export function resolveSourceMutationBindings(
  mutation: SourceMutation,
  allocations: SourceAllocationRegistry,
): SourceMutation<string> {
  const partName = (value: Parameters<typeof allocations.resolve>[0]) => allocations.resolve(value, 'part-name')
  const relationshipId = (value: Parameters<typeof allocations.resolve>[0]) =>
    allocations.resolve(value, 'relationship-id')
  switch (mutation.type) {
    case 'xml.attribute.set':
    case 'xml.text.set':
    case 'xml.text.splice':
    case 'xml.text-stream.replace':
      // No kind is passed for the value, unlike for part names and relationship ids.
      return { ...mutation, partPath: partName(mutation.partPath), value: allocations.resolve(mutation.value) }
    case 'part.write.text':
      return { ...mutation, partPath: partName(mutation.partPath), content: allocations.resolve(mutation.content) }
    case 'package.relationship.ensure':
    case 'package.relationship.retarget': {
      const sourcePartPath = mutation.sourcePartPath === null ? null : partName(mutation.sourcePartPath)
      // The source path has to be resolved first, since the target is resolved together with it.
      const target = allocations.resolveTarget(sourcePartPath, mutation.target)
      if (mutation.type === 'package.relationship.retarget') {
        return { ...mutation, sourcePartPath, target, relationshipId: relationshipId(mutation.relationshipId) }
      }
      // Taken out of the spread so that an omitted id stays an absent key instead of becoming one
      // set to undefined.
      const { relationshipId: requested, ...rest } = mutation
      const id = requested === undefined ? {} : { relationshipId: relationshipId(requested) }
      return { ...rest, sourcePartPath, target, ...id }
    }
    case 'package.relationship.remove':
      return {
        ...mutation,
        sourcePartPath: mutation.sourcePartPath === null ? null : partName(mutation.sourcePartPath),
        relationshipId: relationshipId(mutation.relationshipId),
      }
    case 'package.content-type.override.ensure':
    case 'package.content-type.override.remove':
      return { ...mutation, partName: partName(mutation.partName) }
    // No field of these types can hold a reference, so the same object is returned, not a copy.
    case 'package.part-name.allocate':
    case 'package.content-type.default.ensure':
    case 'package.content-type.default.remove':
      return mutation
    // For the remaining types partPath is the one field resolved. A new type with another field
    // that may hold a reference needs its own case, or that reference passes through unresolved.
    default:
      return { ...mutation, partPath: partName(mutation.partPath) }
  }
}
