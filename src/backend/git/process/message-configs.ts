/**
 * A rebase that goes on after a conflict takes lines that begin with git's comment character out of the commit's message,
 * such as headings and the numbers of issues. No message has this one.
 */
export const wholeMessageConfigs: readonly string[] = ['-c', 'core.commentChar=\u0001']
