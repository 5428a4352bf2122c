import type { MessageCatalog } from '../catalog.ts'

/** What stands around every settings page. */
export const settingsFrame = {
  'settings.close': 'Close settings',
  'settings.group.account': 'Account',
  'settings.group.work': 'Work',
  'settings.group.app': 'Orvane',
  'settings.group.remote': 'Other machines',
  'settings.group.about': 'About',
  'settings.location.host': 'On {host}',
  'settings.readAgain': 'Try again',
  'settings.unsaved.title': 'Save your changes?',
  'settings.unsaved.description': 'You have changed something here. It is lost if you leave without saving.',
  'settings.unsaved.discard': 'Discard changes',
  'settings.unsaved.stay': 'Keep editing',
  'settings.unsaved.save': 'Save',
  'settings.unsaved.incomplete': 'something is missing or not valid',
  'settings.number.oneOf': 'Enter one of {values}.',
  'settings.number.range': 'Enter a number from {min} to {max}.',
  'settings.number.wholeRange': 'Enter a whole number from {min} to {max}.',
  'settings.search.label': 'Search settings',
  'settings.search.clear': 'Clear the search',
  'settings.search.results': 'Settings found',
  'settings.search.nothing': 'No setting fits “{query}”.',
  'settings.link.notShown': 'That setting isn’t shown right now. This is the nearest place.',
} as const satisfies MessageCatalog
