# Answers one file request inside a remote computer: a line of JSON in, JSON out, as the user's own computer answers.
# A refusal is any exception. No link is followed: every step of a path is opened from the folder before it.
import base64
import json
import os
import stat
import sys
import uuid

MAX_TEXT_BYTES = 262_144
MAX_PDF_BYTES = 10_485_760
MAX_LISTED = 1000


def require(condition, reason):
    if not condition:
        raise ValueError(reason)


def folder_at(steps, create=False):
    folder = os.open("/", os.O_RDONLY)
    for step in steps:
        if create and not status_of(step, folder):
            os.mkdir(step, dir_fd=folder)
        inner = os.open(step, os.O_RDONLY | os.O_DIRECTORY | os.O_NOFOLLOW, dir_fd=folder)
        os.close(folder)
        folder = inner
    return folder


def status_of(name, folder):
    try:
        return os.lstat(name, dir_fd=folder)
    except FileNotFoundError:
        return None


def entries_of(steps, path):
    folder = folder_at(steps)
    names = os.listdir(folder)
    require(len(names) <= MAX_LISTED, "too many entries")
    entries = []
    for name in names:
        status = status_of(name, folder)
        if status:
            kind = {stat.S_IFDIR: "directory", stat.S_IFLNK: "symlink"}.get(stat.S_IFMT(status.st_mode), "file")
            shown = os.fsencode(name).decode(errors="replace")
            entries.append({"name": shown, "path": f"{path}/{shown}", "type": kind, "size": status.st_size})
    return sorted(entries, key=lambda entry: (entry["type"] != "directory", entry["name"].casefold(), entry["name"]))


def read(steps, limit):
    # Without O_NONBLOCK, opening a named pipe would wait for a writer.
    opened = os.open(steps[-1], os.O_RDONLY | os.O_NOFOLLOW | os.O_NONBLOCK, dir_fd=folder_at(steps[:-1]))
    require(stat.S_ISREG(os.fstat(opened).st_mode), "not a file")
    with open(opened, "rb") as file:
        return within(limit, file.read(limit + 1))


# The file is whole at every moment, the old one or the new, and keeps its permissions.
def replace(steps, content):
    folder = folder_at(steps[:-1])
    replaced = status_of(steps[-1], folder)
    require(not replaced or stat.S_ISREG(replaced.st_mode), "not a file")
    temporary = f".kelvarn-{uuid.uuid4()}"
    opened = os.open(temporary, os.O_WRONLY | os.O_CREAT | os.O_EXCL, 0o600, dir_fd=folder)
    try:
        with open(opened, "wb") as file:
            os.fchmod(opened, replaced.st_mode & 0o777 if replaced else 0o644)
            file.write(content)
            file.flush()
            os.fsync(opened)
        os.rename(temporary, steps[-1], src_dir_fd=folder, dst_dir_fd=folder)
    except BaseException:
        os.unlink(temporary, dir_fd=folder)
        raise


def within(limit, content):
    require(len(content) <= limit, "too large")
    return content


def pdf(content):
    require(content.startswith(b"%PDF-"), "not a PDF")
    return content


# What isn't UTF-8 goes as it is: the server finds out what it is in.
def decoded(content):
    try:
        return {"text": content.decode("utf-8-sig")}
    except UnicodeDecodeError:
        return {"base64": base64.b64encode(content).decode()}


def answer(request):
    steps = [step for step in request["path"].split("/") if step not in ("", ".")]
    require(steps[:1] == ["workspace"] and ".." not in steps, "outside the workspace")
    path = "/" + "/".join(steps)
    operation = request["operation"]
    if operation == "list":
        return {"path": path, "entries": entries_of(steps, path)}
    if operation == "read":
        return {"path": path, **decoded(read(steps, MAX_TEXT_BYTES))}
    if operation == "read_pdf":
        return {"path": path, "base64": base64.b64encode(pdf(read(steps, MAX_PDF_BYTES))).decode()}
    if operation == "write":
        replace(steps, within(MAX_TEXT_BYTES, request.get("text", "").encode(errors="replace")))
    elif operation == "write_pdf":
        if request.get("isNew") and status_of(steps[-1], folder_at(steps[:-1])):
            return {"path": path, "exists": True}
        replace(steps, pdf(within(MAX_PDF_BYTES, base64.b64decode(request["base64"]))))
    else:
        require(operation == "mkdir", "unknown operation")
        folder_at(steps, create=True)
    return {"path": path}


print(json.dumps(answer(json.loads(sys.stdin.buffer.readline())), ensure_ascii=False))
