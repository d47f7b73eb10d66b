import type { Dialect } from '../dialect.ts';
import type { CloudModule } from './http.ts';
import type { TicketIssuer } from './tickets.ts';

/** The base URLs of the cloud's port. Pages that open in a browser use `http`, since it doesn't trust the CA. */
export interface Origins {
  http: string;
  https: string;
  wss: string;
}

export interface ServiceDeps<Control = object> {
  tickets: TicketIssuer;
  /** Shared with tests, which may replace its fields at any time. Read them on each request. */
  control: Control & { dialect: Dialect };
}

/** `Shared` is what the service needs of the state that several services share. */
export interface CloudService<Control extends object, Addresses extends object, Shared> {
  /** The initial values of the fields that this service adds to `cloud.control`. */
  control?(): Control;
  /** The entries that this service adds to each zone in "services.json". */
  addresses?(origins: Origins): Addresses;
  create(deps: ServiceDeps<Control> & Shared): CloudModule;
}

/** Infers a service's control and address types. List the result in `services.ts`. */
export function defineService<Control extends object = object, Addresses extends object = object, Shared = unknown>(
  service: CloudService<Control, Addresses, Shared>,
): CloudService<Control, Addresses, Shared> {
  return service;
}
