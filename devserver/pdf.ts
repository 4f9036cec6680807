/** A PDF file with one page of plain text. */
export function pdf(lines: string[]): Buffer {
  // Characters outside the range from space to ÿ become "?", so each one left fits in a single
  // latin1 byte. Backslashes and parentheses are escaped because parentheses delimit a PDF string:
  // "a(b)" becomes "a\(b\)".
  const safe = (line: string) => line.replace(/[^\x20-\xff]/g, '?').replace(/[\\()]/g, '\\$&');
  const text = lines.map(line => `(${safe(line)}) Tj T*`).join('\n');
  const content = `BT /F1 11 Tf 50 790 Td 15 TL\n${text}\nET`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>',
  ];
  let body = '%PDF-1.4\n';
  const places = objects.map((object, index) => {
    // The length counts characters, but it equals the byte offset because the body is written as
    // latin1. The first object starts at 9, right after the header line.
    const place = body.length;
    body += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  const start = body.length;
  body += `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join('')}`;
  body += `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${start}\n%%EOF\n`;
  return Buffer.from(body, 'latin1');
}
