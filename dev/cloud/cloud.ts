import { once } from 'node:events';
import { type IncomingMessage, type ServerResponse, createServer as createHttpServer } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import { type AddressInfo, type Socket, createServer } from 'node:net';
import type { Duplex } from 'node:stream';
import { DRIVE_AUTH_PATHS } from '#shared/drive/protocol';
import { openAuthority } from './authority.ts';
import { type Backend, closeBackend, openBackend } from './backend.ts';
import { CLIENT } from './client.ts';
import { driveAuthEnvironment } from './drive/device-auth.ts';
import { type CloudModule, sendJson } from './http.ts';
import { PHONE_PATHS } from './phone/phone-protocol.ts';
import { type CloudControl, SERVICES, type ZoneAddresses } from './services.ts';
import { SITES_PATH } from './sites.ts';
import { openTicketIssuer } from './tickets.ts';
import { WEB_PATH } from './web/web-service.ts';

export interface Cloud extends Backend {
  /** The address of the phone page. */
  phonePage: string;
  /** The base address of the services that have a host name in the development domain. */
  sites: string;
  /** The page that scans the drive's QR code. */
  drivePage: string;
  /** The variables with which the app authorizes the drive by QR code. */
  driveEnv: Record<string, string>;
  /** The address of the sample web pages. It ends in a slash. */
  web: string;
  services: ReturnType<typeof addressesOn>;
  /** Path of the CA certificate that clients must trust. */
  caFile: string;
  control: CloudControl;
  close(): Promise<void>;
}

/** The first byte of a TLS connection: a handshake record. */
const TLS_HANDSHAKE = 22;

/** Starts all services on one free loopback port. */
export async function startCloud(options: { dir: string; phonePageDir?: string }): Promise<Cloud> {
  const { caFile, key, cert } = await openAuthority(options.dir);
  const tickets = await openTicketIssuer(options.dir);
  const control = merge(SERVICES.map((service) => service.control?.())) as CloudControl;
  const backend = openBackend(options.dir, options.phonePageDir);
  const modules = SERVICES.map((service) => service.create({ ...backend, tickets, control }));
  const handle = createRequestHandler(modules);

  // The port also accepts plain HTTP, so a browser that doesn't trust the CA can show the sign-in pages.
  const http = createHttpServer(handle);
  const https = createHttpsServer({ key, cert }, handle);
  for (const server of [http, https]) {
    server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
      if (!modules.some((module) => module.upgrade?.(request, socket, head))) socket.destroy();
    });
  }
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
    socket.on('error', () => socket.destroy());
    socket.once('data', (chunk: Buffer) => {
      socket.pause();
      socket.unshift(chunk);
      if (chunk[0] === TLS_HANDSHAKE) {
        // The TLS server reads the buffered bytes itself. Resuming the socket would lose them.
        https.emit('connection', socket);
      } else {
        http.emit('connection', socket);
        socket.resume();
      }
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');

  const { port } = server.address() as AddressInfo;
  return {
    ...backend,
    phonePage: `http://127.0.0.1:${port}${PHONE_PATHS.page}?key=${backend.phoneKey}`,
    sites: `http://127.0.0.1:${port}${SITES_PATH}`,
    drivePage: `http://127.0.0.1:${port}${DRIVE_AUTH_PATHS.page}`,
    driveEnv: driveAuthEnvironment(`http://127.0.0.1:${port}`),
    web: `http://127.0.0.1:${port}${WEB_PATH}`,
    services: addressesOn(port),
    caFile,
    control,
    async close() {
      for (const socket of sockets) socket.destroy();
      closeBackend(backend);
      server.close();
      await once(server, 'close');
    },
  };
}

function createRequestHandler(modules: CloudModule[]) {
  return async (request: IncomingMessage, response: ServerResponse) => {
    try {
      for (const module of modules) {
        if (await module.handle(request, response)) return;
      }
      sendJson(response, 404, { code: 'NOT_FOUND', message: `No service handles ${request.url}` });
    } catch (error) {
      const isAborted = !request.complete;
      if (!isAborted) console.error(error);
      response.destroy();
    }
  };
}

/** The contents of an installation's "services.json". All zones point to this server. */
function addressesOn(port: number) {
  const host = `127.0.0.1:${port}`;
  const origins = { http: `http://${host}`, https: `https://${host}`, wss: `wss://${host}` };
  const urls = merge(SERVICES.map((service) => service.addresses?.(origins))) as ZoneAddresses;
  const zone = { ...urls, platformAgentId: 'pelvodevu-agent' };
  return { ...CLIENT, zones: { prod: zone, green: zone, blue: zone } };
}

/** Merges the fields of all services. Throws if two of them use the same name. */
function merge(parts: (object | undefined)[]): object {
  const merged = {};
  for (const part of parts) {
    const duplicate = Object.keys(part ?? {}).find((key) => Object.hasOwn(merged, key));
    if (duplicate) throw new Error(`Two cloud services define "${duplicate}"`);
    Object.assign(merged, part);
  }
  return merged;
}
