import { join, relative } from 'node:path'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'

/** Where a place lies after the folder that holds it was moved; nothing for a place elsewhere. */
export const placeAfterMove = (place: string, { from, to }: { from: string; to: string }): string | undefined =>
  holdsLocation(locationKey(from), locationKey(place)) ? join(to, relative(from, place)) : undefined
