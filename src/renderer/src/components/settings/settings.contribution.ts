import { Languages, Moon, Settings, Sun } from 'lucide-react'
import { contribute, lazyPiece, lazyView, SETTINGS_SECTIONS } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { setConfigValue } from '../../store/index.ts'
import { appearanceStore, readAppearance, setAppearance } from '../ui/index.ts'
import { ManageProviders } from './ManageProviders.tsx'

declare module '../../contributions/views.ts' {
  interface Views {
    settings: {
      section?: string
      /** What the section shows first, such as one provider. */
      item?: string
    }
  }
}

const isLight = () => readAppearance().theme === 'light'
const isSpanish = () => i18n.language === 'es'

contribute('settings', {
  follows: [appearanceStore],
  views: {
    settings: {
      title({ section }) {
        const known = SETTINGS_SECTIONS.find(({ id }) => id === section)
        return known ? `settings.${known.id}` : 'command.settings'
      },
      Page: lazyView(async () => (await import('./SettingsPage.tsx')).SettingsPage),
      Column: lazyView(async () => (await import('./SettingsSidebar.tsx')).SettingsSidebar),
    },
  },
  modelMenu: [{ order: 9, Entry: ManageProviders }],
  commands: {
    settings: {
      label: 'command.settings',
      icon: Settings,
      shortcut: 'Mod+,',
      in: ['account', 'session'],
      // Named, the section stays when the window gets as narrow as a phone, with all that was typed in it.
      run: ({ openView, now }) => openView('settings', now().isPhone ? {} : { section: 'general' }),
    },
    theme: {
      label: 'command.lightTheme',
      icon: Sun,
      in: ['account'],
      on: { when: isLight, label: 'command.darkTheme', icon: Moon },
      run: () => setAppearance({ theme: isLight() ? 'dark' : 'light' }),
    },
    language: {
      label: 'command.otherLanguage',
      icon: Languages,
      in: ['account'],
      run: () => setConfigValue('language', isSpanish() ? 'en' : 'es'),
    },
  },
  settings: [
    { section: 'general', Card: lazyPiece(async () => (await import('./GeneralSection.tsx')).GeneralSection) },
    { section: 'providers', Card: lazyPiece(async () => (await import('./ProvidersSection.tsx')).ProvidersSection) },
  ],
})
