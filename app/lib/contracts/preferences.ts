import type { DisplayLocale } from './profile.js';

export interface Preferences {
  theme: 'system' | 'light' | 'dark';
  /** "account" follows the account's language. */
  locale: 'account' | DisplayLocale;
  sidebarCollapsed: boolean;
  launchAtLogin: boolean;
}

/** `accountLocale` changes the language of the account and lets this device follow it. */
export type PreferencesPatch = Partial<Preferences> & { accountLocale?: DisplayLocale };

export interface PreferencesSnapshot {
  preferences: Preferences;
  preferencesError: string;
  startupError: string;
  locale: DisplayLocale;
}
