/** The checkouts that replicas stand for, by the replicas' own folders: whose code may run there is the checkout's affair. */
const places = new Map<string, string>()

export const checkoutOf = (folder: string): string => places.get(folder) ?? folder

export function registerReplica(folder: string, root: string): () => void {
  places.set(folder, root)
  return () => void places.delete(folder)
}
