import { LOGIN_CANCELLED } from '#shared/account/account';
import { errorCode } from '#shared/lib/errors';
import { useAuthStore } from '../store/index.ts';

/** Closing the sign-in page cancels the sign-in and is not an error. */
export async function signIn(): Promise<void> {
  try {
    await useAuthStore.getState().startLogin();
  } catch (error) {
    if (errorCode(error) !== LOGIN_CANCELLED) throw error;
  }
}
