// Stands in for the native side of requests, blobs and file readers. React Native's own `fetch` runs on top.
import { type ClientRequest, request } from 'node:http';

type Emit = (event: string, ...values: unknown[]) => void;
interface BlobPart {
  blobId: string;
  offset: number;
  size: number;
}
type Headers = [string, string][];
interface Body {
  string?: string;
  base64?: string;
  blob?: BlobPart;
  uri?: string;
  formData?: ({ headers: Headers | { [name: string]: string } } & ({ string: string } | { uri: string }))[];
}
interface Query {
  method: string;
  url: string;
  headers: Headers;
  data: Body;
  responseType: string;
  timeout: number;
}

/**
 * A request enters through `sendRequest` in `modules`, goes out over Node's HTTP client in `send`,
 * and comes back to the app as events through `emit`.
 */
export class Network {
  /** Without a network, every request fails at once. */
  is_connected = true;
  /**
   * Holds response bodies as well as blobs the app has built. Content stays here until the app
   * calls `release`.
   */
  private readonly blobs = new Map<string, Buffer>();
  /**
   * Requests that haven't been reported as ended. Whoever removes an id first settles how that
   * request ends.
   */
  private readonly running = new Map<number, ClientRequest>();
  /**
   * Counts both iOS request ids and response blobs, so either series can have gaps but no number
   * comes twice.
   */
  private last_id = 0;

  constructor(
    private readonly emit: Emit,
    private readonly read_file: (uri: string) => Buffer,
    private readonly has_ended: () => boolean,
  ) {}

  /**
   * Returns a view on the stored bytes, not a copy. Offset 4 and size 3 give bytes 4 to 6; a range
   * past the end is cut short.
   */
  private part({ blobId, offset, size }: BlobPart): Buffer {
    const blob = this.blobs.get(blobId);
    if (!blob) throw new Error('The blob has been released');
    return blob.subarray(offset, offset + size);
  }

  /**
   * The first kind of body present wins. Text is compared with `undefined`, so an empty string
   * still counts as a body. Form data also changes `headers` in place.
   */
  private body({ string, base64, blob, uri, formData }: Body, headers: Headers): Buffer {
    if (string !== undefined) return Buffer.from(string);
    if (base64 !== undefined) return Buffer.from(base64, 'base64');
    if (blob) return this.part(blob);
    if (uri) return this.read_file(uri);
    if (!formData) return Buffer.alloc(0);
    const border = `----${Date.now()}`;
    // A content type set by the app, in any letter case, must go: it can't name the border that
    // was made just now, and the server needs that to split the parts.
    const kept = headers.findIndex(([name]) => name.toLowerCase() === 'content-type');
    if (kept >= 0) headers.splice(kept, 1);
    headers.push(['content-type', `multipart/form-data; boundary=${border}`]);
    const parts = formData.flatMap(part => {
      const lines = Array.isArray(part.headers) ? part.headers : Object.entries(part.headers);
      const head = lines.map(([name, value]) => `${name}: ${value}\r\n`).join('');
      const content = 'uri' in part ? this.read_file(part.uri) : Buffer.from(part.string);
      return [Buffer.from(`--${border}\r\n${head}\r\n`), content, Buffer.from('\r\n')];
    });
    return Buffer.concat([...parts, Buffer.from(`--${border}--\r\n`)]);
  }

  private send(id: number, { method, url, headers, data, responseType, timeout }: Query) {
    if (this.has_ended()) return;
    // A timeout, an error and the end of the response can all arrive for one request. `delete` is
    // true only the first time, so the app hears of one completion at most, and of none after an
    // abort.
    const end = (error: string | null = null, timed_out = false) => {
      if (!this.running.delete(id)) return;
      this.emit('didCompleteNetworkResponse', [id, error, timed_out]);
    };
    // Must come before `request`, because form data replaces the content type in `headers`.
    const body = this.body(data, headers);
    const sent = request(url, { method, headers: Object.fromEntries(headers) });
    // Registered before anything can fail, or `end` would not find the id and would drop the
    // error. `destroy` reports its error later, when the handler below is in place.
    this.running.set(id, sent);
    if (!this.is_connected) sent.destroy(new Error('No network'));
    // Node's timer measures silence on the socket, not the total time. A timeout of 0 sets none.
    if (timeout) sent.setTimeout(timeout, () => end('The request timed out', true));
    sent.on('error', error => end(error.message || 'The connection was lost'));
    sent.on('response', response => {
      // Node gives repeated cookies as an array; `String` joins them with commas, as in `a=1,b=2`.
      const names = Object.entries(response.headers).map(([name, value]) => [name, String(value)]);
      this.emit('didReceiveNetworkResponse', [id, response.statusCode, Object.fromEntries(names), url]);
      const portions: Buffer[] = [];
      response.on('data', portion => portions.push(portion));
      response.on('error', error => end(error.message || 'The connection was lost'));
      response.on('end', () => {
        // A connection cut halfway counts as an error. If the id is already gone, `end` does
        // nothing and the data is dropped.
        if (!response.complete || !this.running.has(id)) return end('The connection was lost');
        const content = Buffer.concat(portions);
        // The data has to go out before the completion, which closes the request for the app.
        this.emit('didReceiveNetworkData', [id, this.as_type(content, responseType)]);
        end();
      });
    });
    sent.end(body);
  }

  private as_type(content: Buffer, type: string) {
    if (type === 'text') return content.toString();
    if (type === 'base64') return content.toString('base64');
    const blobId = `response-${++this.last_id}`;
    this.blobs.set(blobId, content);
    return { blobId, offset: 0, size: content.length };
  }

  /**
   * Removes the id before `destroy`, whose error event would otherwise be reported as a failure.
   * It is an arrow function because `modules` hands it out without its object.
   */
  private abort = (id: number) => {
    const sent = this.running.get(id);
    this.running.delete(id);
    sent?.destroy();
  };

  get is_busy() {
    return this.running.size > 0;
  }

  stop() {
    // Works on a copy of the ids, as `abort` takes them out of the map.
    for (const id of [...this.running.keys()]) this.abort(id);
  }

  private readonly listening = { addListener() {}, removeListeners() {} };

  /**
   * Android's caller brings its own request id and a list of headers. On iOS the id is made here
   * and the headers come as an object, so both are brought into the form that `send` takes.
   */
  modules(system: 'android' | 'ios') {
    const android = (
      method: string,
      url: string,
      id: number,
      headers: Headers,
      data: Body,
      responseType: string,
      _incremental: boolean,
      timeout: number,
    ) => this.send(id, { method, url, headers, data, responseType, timeout });
    const ios = (
      query: Omit<Query, 'headers'> & { headers: { [name: string]: string } },
      started: (id: number) => void,
    ) => {
      const id = ++this.last_id;
      // The app must know the id before the first event that carries it.
      started(id);
      this.send(id, { ...query, headers: Object.entries(query.headers) });
    };
    return {
      Networking: {
        ...this.listening,
        sendRequest: system === 'ios' ? ios : android,
        abortRequest: this.abort,
        clearCookies: (done: (cleared: boolean) => void) => done(false),
      },
      BlobModule: {
        getConstants: () => ({ BLOB_URI_SCHEME: 'content', BLOB_URI_HOST: 'blobs' }),
        addNetworkingHandler() {},
        addWebSocketHandler() {},
        removeWebSocketHandler() {},
        // Copies the parts into a new buffer, so the result outlives the release of the blobs it
        // was made from. Two letters of text and a blob part of 3 bytes give 5 bytes.
        createFromParts: (
          parts: ({ type: 'string'; data: string } | { type: 'blob'; data: BlobPart })[],
          id: string,
        ) => {
          const contents = parts.map(part =>
            part.type === 'string' ? Buffer.from(part.data) : this.part(part.data),
          );
          this.blobs.set(id, Buffer.concat(contents));
        },
        release: (id: string) => void this.blobs.delete(id),
      },
      FileReaderModule: {
        readAsText: async (blob: BlobPart) => this.part(blob).toString(),
        readAsDataURL: async (blob: BlobPart & { type?: string }) =>
          `data:${blob.type || 'application/octet-stream'};base64,${this.part(blob).toString('base64')}`,
      },
    };
  }
}
