// Global options that keep a person's own settings from changing output that is parsed.

const settings = (...pairs: string[]): readonly string[] => pairs.flatMap((pair) => ['-c', pair])

export const refReadConfigs = settings('color.ui=false', 'color.branch=false', 'column.ui=never')

export const diffReadConfigs = settings(
  'color.ui=false',
  'color.diff=false',
  'core.quotePath=false',
  'diff.noprefix=false',
  'diff.mnemonicPrefix=false',
  'diff.srcPrefix=a/',
  'diff.dstPrefix=b/',
  'diff.relative=false',
  'diff.submodule=short',
  'diff.suppressBlankEmpty=false',
)

export const logReadConfigs = [
  ...diffReadConfigs,
  ...settings(
    'log.showSignature=false',
    'log.follow=false',
    'log.showRoot=true',
    // What `-m` means.
    'log.diffMerges=separate',
    'i18n.logOutputEncoding=UTF-8',
  ),
]
