/** The name under which a Linux desktop knows this program: of its entry, its icon and its windows. */
export const programId = 'orvane'
