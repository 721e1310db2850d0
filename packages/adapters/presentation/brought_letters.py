"""Unpacks the letters that a deck brings along, for an office that knows them before it opens the deck.

Arguments: the deck, and a new folder, which gets the fonts and rules for fontconfig. Fonts come from anywhere: one that is damaged, huge
or made to swell ends a process of its own, and its texts come in other letters."""

import contextlib
import ctypes
import os
import pathlib
import resource
import struct
import sys
import zipfile
from array import array
from xml.sax.saxutils import escape

from elements import find, links_of, parse

LARGEST = 32 * 1024**2
MOST_MEMORY = 256 * 1024**2
MOST_SECONDS = 2
# How heavy each face is, and what it says of itself.
FACES = {'p:regular': (400, 0x40), 'p:bold': (700, 0x20), 'p:italic': (400, 0x01), 'p:boldItalic': (700, 0x21)}
AS_DRAWN = bytes.fromhex('B101018E')  # The program of a font that leaves its letters so.


def unpack(packed):
    start, size = ctypes.POINTER(ctypes.c_char)(), ctypes.c_uint()
    unpacker = ctypes.CDLL('libeot.so.0')  # The office itself needs it.
    failed = unpacker.EOT2ttf_buffer(packed, len(packed), ctypes.create_string_buffer(4096), ctypes.byref(start), ctypes.byref(size))
    if failed or size.value > LARGEST:
        raise ValueError('These letters are damaged, or too many.')
    return bytearray(start[: size.value])


def sum_of(table):
    numbers = array('I', table + bytes(-len(table) % 4))
    numbers.byteswap()
    return sum(numbers) % 2**32


def prepare(font, name, is_narrow, weight, style):
    """Many call themselves otherwise than the deck does, or half bold."""
    tables = {bytes(font[entry : entry + 4]): entry for entry in range(12, 12 + 16 * font[5], 16)}
    for tag, entry in tables.items():
        told, start, size = struct.unpack_from('>3I', font, entry + 4)
        if tag != b'head' and sum_of(font[start : start + size]) != told:
            raise ValueError('These letters are damaged.')

    look = struct.unpack_from('>I', font, tables[b'OS/2'] + 8)[0]
    if b'fvar' in tables:  # It has many weights and widths, and the office knows the first ones.
        own, width = struct.unpack_from('>2H', font, look + 4)
        if own != weight or is_narrow and width == 5:
            raise ValueError('These letters have another weight, or are wider.')
        font[tables[b'fvar']] = 0
    struct.pack_into('>H', font, look + 4, weight)
    # PowerPoint's lines are 1.2 times as high as their letters, whatever a font says: texts that fill their frame came smaller.
    struct.pack_into('>H', font, look + 62, struct.unpack_from('>H', font, look + 62)[0] & ~0xE1 | style)
    height, lines = (struct.unpack_from('>I', font, tables[tag] + 8)[0] for tag in (b'head', b'hhea'))
    units = struct.unpack_from('>H', font, height + 18)[0]
    struct.pack_into('>3h', font, lines + 4, round(0.95 * units), -round(0.25 * units), 0)

    def replace(tag, table):
        struct.pack_into('>2I', font, tables[tag] + 8, len(font), len(table))
        font.extend(table)

    if b'prep' in tables:  # What moves the lines of single letters may have suffered in the packing: a live show would leave out "é".
        replace(b'prep', AS_DRAWN)
    text = name.encode('utf-16-be')
    kinds = b''.join(struct.pack('>6H', 3, 1, 0x409, kind, len(text), 0) for kind in (1, 6))  # Of its family, and its own.
    replace(b'name', struct.pack('>3H', 0, 2, 30) + kinds + text)
    return font


def take(path, part, target, *face):
    """Whether the office can have it. Whatever it does to its reader, the others are taken."""
    child = os.fork()
    if child == 0:
        with contextlib.suppress(Exception), zipfile.ZipFile(path) as package:
            resource.setrlimit(resource.RLIMIT_DATA, (MOST_MEMORY, MOST_MEMORY))
            resource.setrlimit(resource.RLIMIT_CPU, (MOST_SECONDS, MOST_SECONDS))
            if package.getinfo(part).file_size < LARGEST:
                target.write_bytes(prepare(unpack(package.read(part)), *face))
                os._exit(0)
        os._exit(1)
    if os.waitpid(child, 0)[1] != 0:
        target.unlink(missing_ok=True)
    return target.exists()


if __name__ == '__main__':
    path, folder = sys.argv[1], pathlib.Path(sys.argv[2])
    folder.mkdir()
    place = escape(str(folder))
    # A deck may have only those letters that it needs. Fontconfig would take another face that has all letters of a language: italics.
    any_language = '<match target="scan"><test name="family" compare="contains"><string>Brought-</string></test><edit name="lang" mode="delete_all"/></match>'
    # Elsewhere fontconfig would keep for ever what it has learnt of this folder.
    (folder / '0.conf').write_text(f'<fontconfig><dir>{place}</dir><cachedir>{place}/cache</cachedir>{any_language}</fontconfig>')
    with zipfile.ZipFile(path) as package:
        parts = links_of(package, 'ppt/presentation.xml')
        brought = [*parse(package.read('ppt/presentation.xml')).iter('p:embeddedFont')]
    for number, faces in enumerate(brought, 1):
        # Fonts of the system may have the deck's name, too.
        own, name = f'Brought-{number}', find(faces, 'p:font').get('typeface')
        taken = [
            take(path, parts.get(face.get('r:id')), folder / f'{number}-{face.tag[2:]}.ttf', own, 'Cond' in name, *FACES[face.tag])
            for face in faces
            if face.tag in FACES
        ]
        if any(taken):
            (folder / f'{number}.conf').write_text(
                f'<fontconfig><match><test name="family"><string>{escape(name)}</string></test>'
                f'<edit name="family" mode="prepend" binding="strong"><string>{own}</string></edit></match></fontconfig>'
            )
