// A server behind HTTPS whose plain-HTTP address can redirect to it, as most servers in companies are set up.
import { generateKeyPairSync, sign } from 'node:crypto';
import { createServer, type IncomingMessage, request, type Server, type ServerResponse } from 'node:http';
import { createServer as create_https_server } from 'node:https';
import type { AddressInfo } from 'node:net';

/** A value of a certificate in its binary form: the type, the length (up to 255) and the content. */
function der(type: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  const length = content.length < 128 ? [content.length] : [0x81, content.length];
  return Buffer.concat([Buffer.from([type, ...length]), content]);
}

/** A new key and its self-signed certificate. Only a browser that ignores certificate errors accepts it. */
function new_certificate() {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const ecdsa_with_sha256 = der(0x30, der(6, Buffer.from('2a8648ce3d040302', 'hex')));
  const validity = der(0x30, ...['250101000000Z', '491231000000Z'].map(time => der(0x17, Buffer.from(time))));
  const nobody = der(0x30);
  const details = der(
    0x30,
    der(2, Buffer.from([1])),
    ecdsa_with_sha256,
    nobody,
    validity,
    nobody,
    publicKey.export({ type: 'spki', format: 'der' }),
  );
  const signature = der(3, Buffer.from([0]), sign('sha256', details, privateKey));
  const text = der(0x30, details, ecdsa_with_sha256, signature).toString('base64');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }),
    cert: `-----BEGIN CERTIFICATE-----\n${text.replace(/.{64}/g, '$&\n')}\n-----END CERTIFICATE-----\n`,
  };
}

async function listen(server: Server) {
  await new Promise<void>(ready => server.listen(0, '127.0.0.1', ready));
  return (server.address() as AddressInfo).port;
}

/** Puts both addresses in front of the server at `target`. */
export async function behind_https(target: string) {
  const pass_on = (asked: IncomingMessage, response: ServerResponse) => {
    const options = { method: asked.method, headers: asked.headers };
    const passed = request(target + asked.url, options, answer => {
      // The app's page comes from another address, and synchronises with cookies.
      response.writeHead(answer.statusCode!, {
        ...answer.headers,
        'access-control-allow-origin': asked.headers.origin ?? '*',
        'access-control-allow-credentials': 'true',
      });
      answer.pipe(response);
    });
    passed.on('error', () => response.destroy());
    response.on('close', () => passed.destroy());
    asked.pipe(passed);
  };
  const secure = create_https_server(new_certificate(), pass_on);
  const secure_url = `https://127.0.0.1:${await listen(secure)}`;

  const line = {
    url: '',
    secure_url,
    /** The status with which the plain address redirects. With 0, it answers by itself. */
    redirect: 0,
    /** The requests that have crossed the network in clear text. */
    overheard: [] as { request: string; token?: string }[],
    close() {
      for (const server of [plain, secure]) {
        server.closeAllConnections();
        server.close();
      }
    },
  };
  const plain = createServer((asked, response) => {
    line.overheard.push({ request: `${asked.method} ${asked.url}`, token: asked.headers.authorization });
    if (!line.redirect) return pass_on(asked, response);
    response.writeHead(line.redirect, {
      location: secure_url + asked.url,
      'access-control-allow-origin': '*',
      'cache-control': 'no-store',
    });
    response.end();
  });
  line.url = `http://127.0.0.1:${await listen(plain)}`;
  return line;
}
