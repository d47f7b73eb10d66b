import { ApplicationSettings } from './application-settings.tsx';
import { LocalPreferencesSettings } from './local-preferences.tsx';

/** How the application and this computer get on with each other. */
export function ComputerSettings() {
  return (
    <>
      <LocalPreferencesSettings />
      <ApplicationSettings />
    </>
  );
}
