/** Git can't have both `ana` and `ana/fix`: answers the branch whose name the prefix would use as a folder. */
export const findBranchInWayOfPrefix = (branchNames: readonly string[], prefix: string): string | undefined =>
  branchNames.find((name) => prefix.startsWith(`${name}/`))
