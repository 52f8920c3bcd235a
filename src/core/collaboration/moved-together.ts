/**
 * Names changed places by the things that were moved together; `moves` are those things by action, nothing for actions of
 * other kinds. Of two people who move the same the second gives way, but what somebody moves while somebody else moves
 * all around it goes both ways.
 */
export function namePlacesMoved(
  details: readonly string[],
  moves: readonly (readonly string[] | undefined)[],
): readonly string[] {
  if (!moves.every((ids) => ids !== undefined)) return details
  const together = encodeURIComponent([...new Set(moves.flat())].toSorted().join(' '))
  return details.map((detail) => (/\/field:[xy]$/.test(detail) ? `${detail}/with:${together}` : detail))
}
