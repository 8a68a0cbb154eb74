"""What `run` starts; the options are explained there."""
import argparse
import os
import shutil
import sys
import tempfile
from pathlib import Path

import check
import hard_calls
import steady_calls
from programs import BUILD


def main():
    parser = argparse.ArgumentParser(prog="bench/sound/run", add_help=False)
    parser.add_argument("--calls", action="store_true")
    parser.add_argument("--sounds", type=Path)
    parser.add_argument("--only", default="")
    parser.add_argument("--list", type=Path, default=Path(__file__).with_name("calls.txt"))
    parser.add_argument("--root", type=Path, default=BUILD / "phone_root")
    parser.add_argument("--hard", action="store_true")
    parser.add_argument("--rooms", nargs=2, type=int, default=(0, 4))
    parser.add_argument("--check", action="store_true")
    options = parser.parse_args()
    if not (options.root / "chip_prod").is_dir():
        parser.error(f"--root: {options.root} has no folder chip_prod")
    with tempfile.TemporaryDirectory() as root:  # a copy, as the library writes into its root
        shutil.copytree(options.root, root, symlinks=True, dirs_exist_ok=True)
        os.environ["TALKWELL_PHONE_ROOT"] = root
        return (check if options.check else hard_calls if options.hard else steady_calls).report(options)


if __name__ == "__main__":
    sys.exit(main())
