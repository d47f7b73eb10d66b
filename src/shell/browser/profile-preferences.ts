import { copyFileSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorCode } from '#shared/lib/errors';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

const PERMISSIONS = ['notifications', 'geolocation', 'media_stream_camera', 'media_stream_mic'];
const BLOCK = 2;
/** For pages and connections that the browser would load in advance. */
const NEVER = 2;

function readPreferences(file: string): Fields {
  try {
    return fieldsOf(parseJson(readFileSync(file, 'utf8')));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return {};
    throw error;
  }
}

/**
 * Stops the browser from signing in to an account, and from offering to save passwords, fill in forms, translate and the
 * like. Call before it starts.
 */
export function switchOffBrowserPrompts(profileDir: string): void {
  const file = join(profileDir, 'Default', 'Preferences');
  try {
    const stored = readPreferences(file);
    const preferences = {
      ...stored,
      credentials_enable_service: false,
      credentials_enable_autosignin: false,
      signin: { ...fieldsOf(stored.signin), allowed: false, allowed_on_next_startup: false },
      // Such requests don't pause, so nobody could refuse them.
      net: { ...fieldsOf(stored.net), network_prediction_options: NEVER },
      edge_quick_search: { ...fieldsOf(stored.edge_quick_search), show_mini_menu: false },
      translate: { ...fieldsOf(stored.translate), enabled: false },
      autofill: { ...fieldsOf(stored.autofill), profile_enabled: false, credit_card_enabled: false },
      browser: { ...fieldsOf(stored.browser), enable_spellchecking: false },
      profile: {
        ...fieldsOf(stored.profile),
        // Otherwise the browser offers to restore its pages after a crash.
        exit_type: 'Normal',
        password_manager_leak_detection: false,
        default_content_setting_values: Object.fromEntries(PERMISSIONS.map((name) => [name, BLOCK])),
      },
    };
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(`${file}.new`, JSON.stringify(preferences), { mode: 0o600 });
    try {
      renameSync(`${file}.new`, file);
    } catch {
      // A virus scanner may hold the new file, and the browser starts now.
      copyFileSync(`${file}.new`, file);
    }
  } catch {
    // A full disk or a locked file must not keep the window from opening.
  }
}
