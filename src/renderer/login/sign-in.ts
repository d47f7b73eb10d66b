import { LOGIN_CANCELLED_MESSAGE } from '#shared/account/account';
import { errorMessage } from '#shared/lib/errors';
import { useAuthStore } from '../store/index.ts';

/** Closing the sign-in page cancels the sign-in and is not an error. */
export async function signIn(): Promise<void> {
  try {
    await useAuthStore.getState().startLogin();
  } catch (error) {
    if (!errorMessage(error).includes(LOGIN_CANCELLED_MESSAGE)) throw error;
  }
}
