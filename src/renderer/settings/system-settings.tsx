import { ApplicationSettings } from './application-settings.tsx';
import { LocalPreferencesSettings } from './local-preferences.tsx';

export function SystemSettings() {
  return (
    <>
      <LocalPreferencesSettings />
      <ApplicationSettings />
    </>
  );
}
